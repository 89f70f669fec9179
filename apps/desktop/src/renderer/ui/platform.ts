/**
 * Read once on load; whatever is neither Mac nor Windows counts as Linux.
 */
const platform = navigator.platform;

export const isMac = platform.startsWith('Mac');
export const isWindows = platform.startsWith('Win');
/** @contract */
export const isLinux = !isMac && !isWindows;
