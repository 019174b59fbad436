/*
 * Keeps the state of a run and passes its events to the observer, if there is one. Begin sets the
 * label that later Progress calls send and clears the interruption that IsInterrupted holds on to.
 */
#include "blocks/operator_run.h"

#include "blocks/dependencies.h"
#include "system/output.h"

void OperatorRun::Announce() const {
  m_IsInterrupted = false;
  if (m_Observer) m_Observer->AnnounceSubOperators(m_Name, GetOperatorDependencyClosure(m_Name));
}

bool OperatorRun::IsSkipped(const char* method) const {
  if (m_IsComputed) Print(method, " : results have already been computed - skip");
  return m_IsComputed;
}

void OperatorRun::Begin(const char* step, const std::string& label) const {
  m_IsInterrupted = false;
  m_StepLabel = label;
  if (!m_Observer) return;
  m_Observer->BeginStep(m_Name.c_str(), step);
  Progress(0.0);
}

void OperatorRun::Progress(double fraction) const {
  if (m_Observer) m_Observer->Progress(fraction, m_StepLabel.c_str());
}

bool OperatorRun::IsInterrupted() const {
  if (!m_Observer) return false;
  if (!m_IsInterrupted && m_Observer->IsInterrupted()) m_IsInterrupted = true;
  return m_IsInterrupted;
}

HRESULT OperatorRun::Finish(HRESULT status) {
  // Set for a failed status too, so that IsSkipped also stops a repeat after a failure.
  m_IsComputed = true;
  m_Status = status;
  return status;
}

void OperatorRun::ReportError(int code) const {
  if (m_Observer) m_Observer->SetErrorCode(code);
}

void OperatorRun::Print(const char* method, const std::string& text) const {
  // Joined first, so that the line reaches the stream in one insertion.
  VRKHVMOutput::GetOut() << m_Name + "::" + method + text + "\n";
}

// Does not mark the run as computed; only Finish does.
HRESULT OperatorRun::Fail(int code, const char* method, const std::string& text) const {
  Print(method, text);
  ReportError(code);
  return E_FAIL;
}
