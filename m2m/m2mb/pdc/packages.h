// The one list of packages, as the modem's indications make it.
#pragma once

#include "m2m/m2mb/pdc/pdc.h"
#include "platform/modem/idl/pdc.h"

namespace pdc {

const M2MB_PDC_LIST_T* list();                       // null: there is none
const M2MB_PDC_ENTRY_T* entry(std::uint32_t index);  // null: there is none

// The old list goes in any case.
void replace_list(const pdc_list_ind& listed);
void mark_selected(const pdc_selected_ind& selected);
// False: there is no such entry, the information is not whole, or there is no memory.
bool describe(std::uint32_t index, const pdc_information_ind& information);

}  // namespace pdc
