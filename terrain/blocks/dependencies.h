#pragma once

#include <string>
#include <unordered_map>

// Every operator implementation that a run of the named one may involve, itself included, with its number of
// steps. Empty for an unknown name.
std::unordered_map<std::string, int> GetOperatorDependencyClosure(const std::string& name);
