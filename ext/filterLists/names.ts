export const EASYLIST = 'easylist+easyprivacy-noelementhiding.txt'

/** The lists in this folder. */
export const BUILT_IN_LISTS = [EASYLIST, 'zuliFilters.txt']
