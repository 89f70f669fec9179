// Does for the host what has no DevTools command. The host calls the functions of `shell` and, beside them,
// chrome.tabs and chrome.proxy.

/**
 * Puts a window without a position in the middle of the main screen, beside one that is there, and makes none larger than
 * that.
 */
async function findPlace({ left, top, width, height }) {
  if (left !== undefined) return { left, top, width, height };
  const displays = await chrome.system.display.getInfo();
  const { workArea } = displays.find(({ isPrimary }) => isPrimary);
  const size = { width: Math.min(width, workArea.width), height: Math.min(height, workArea.height) };
  const middle = {
    left: Math.round(workArea.left + (workArea.width - size.width) / 2),
    top: Math.round(workArea.top + (workArea.height - size.height) / 2),
  };
  const windows = await chrome.windows.getAll();
  const isTaken = (shift) =>
    windows.some(({ left, top }) => left === middle.left + shift && top === middle.top + shift);
  let shift = 0;
  while (isTaken(shift)) shift += 28;
  return { left: middle.left + shift, top: middle.top + shift, ...size };
}

/** Calls back with a position that works: a remembered one may lie on a screen that is gone. */
async function withPlace(place, use) {
  try {
    return await use(await findPlace(place));
  } catch (error) {
    if (place.left === undefined) throw error;
    return use(await findPlace({ width: place.width, height: place.height }));
  }
}

globalThis.shell = {
  /** Answers the ids of the window and its tab. The empty page of the browser would leave the focus to its own bars. */
  async open(place, isHidden) {
    const data = { type: 'popup', url: place.emptyPage };
    const { id } = isHidden
      ? await chrome.windows.create({ ...data, state: 'minimized' })
      : await withPlace(place, (bounds) => chrome.windows.create({ ...data, ...bounds, focused: true }));
    for (;;) {
      const [tab] = await chrome.tabs.query({ windowId: id });
      if (tab) return [id, tab.id];
      // A busy browser gives the window its tab a little later. This fails when the window is gone.
      await chrome.windows.get(id);
    }
  },

  /** Shows a window that was opened hidden. */
  async show(id, place) {
    await chrome.windows.update(id, { state: 'normal', focused: true });
    await withPlace(place, (bounds) => chrome.windows.update(id, bounds));
  },

  /** By default a factor holds for all pages of the same origin, and files are one. */
  async setZoom(tabId, factor) {
    await chrome.tabs.setZoomSettings(tabId, { scope: 'per-tab' });
    await chrome.tabs.setZoom(tabId, factor);
  },

  /** Tells when the focus moves, and the sizes of windows. */
  async watch(tell) {
    // The browser's own signs of a download have no place in these windows.
    await chrome.downloads.setUiOptions({ enabled: false });
    chrome.windows.onFocusChanged.addListener(() => tell(JSON.stringify(['focus'])));
    chrome.windows.onBoundsChanged.addListener(({ id, width, height, state }) => {
      if (state === 'normal') tell(JSON.stringify(['size', id, width, height]));
    });
  },
};
