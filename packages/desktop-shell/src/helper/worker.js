// The host runs its calls in this worker: chrome.windows, chrome.tabs and chrome.proxy have no DevTools command.
