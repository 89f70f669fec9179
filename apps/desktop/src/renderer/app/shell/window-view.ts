import { atom } from 'jotai';
import { atomWithStorage } from 'jotai/utils';

/** The columns beside the panels. Every new window starts with those of the last one that changed them. */
export const columnsAtom = atomWithStorage(
  'orvik-columns',
  { isSidebarHidden: false, sidebarWidth: 220, listWidth: 304 },
  undefined,
  { getOnInit: true },
);

/** Only the panels show. A window that was opened for one session starts like this. */
export const focusModeAtom = atom(false);

/** The sidebar of a narrow window, which lies above the list. */
export const isSidebarSheetOpenAtom = atom(false);
