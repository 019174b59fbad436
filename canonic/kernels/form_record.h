#pragma once

#include <span>

#include "SectionOnVertex.h"
#include "kernels/canonic_form.h"
#include "patches/geometric_form.h"

// The record in which exported classes take and give forms. Only they need it: everything inside speaks of a
// CanonicForm.
VRKPolyGeometricForm MakeRecord(const CanonicForm& form);    // untyped for nothing
CanonicForm ReadRecord(const VRKPolyGeometricForm& record);  // nothing for all kinds that it does not know
int GetRecordType(const CanonicForm& form);                  // of that record
VRKPolyGeometricForm MakeFilletRecord(double radius, std::span<const SectionOnVertex> sections,
                                      bool isClosed);
