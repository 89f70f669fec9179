// Runs before every page of a window, in a world of its own, and keeps the browser's own behaviour out of an
// application window. `settings` and the binding `orvikShellTell` come from the host.
function watchPage(settings) {
  if (window !== window.top) return;
  // A page that loads while the title changes gets both scripts, and they would fight over it.
  if (globalThis.orvikShellSetTitle) return globalThis.orvikShellSetTitle(settings.title);
  const tell = (event, ...args) => orvikShellTell(JSON.stringify([event, ...args]));

  /** Runs a listener after all others of the same event, so that it knows what the page made of it. */
  const addLast = (type, listener) => {
    window.addEventListener(
      type,
      () => {
        window.removeEventListener(type, listener);
        window.addEventListener(type, listener);
      },
      true,
    );
  };

  // The host decides about each close; without this, the browser does not ask.
  window.addEventListener('beforeunload', (event) => event.preventDefault());

  window.addEventListener(
    'keydown',
    (event) => {
      const { key, ctrlKey: control, metaKey: meta, shiftKey: shift, altKey: alt } = event;
      if (event.isTrusted && (control || meta)) tell('shortcut', { key, control, meta, shift, alt });
      if (key === 'Control') window.addEventListener('wheel', preventZoom, { passive: false });
    },
    true,
  );
  window.addEventListener(
    'keyup',
    ({ key }) => key === 'Control' && window.removeEventListener('wheel', preventZoom),
    true,
  );
  function preventZoom(event) {
    if (event.ctrlKey) event.preventDefault();
  }

  addLast('keydown', (event) => {
    const key = event.key.length === 1 ? event.key.toLowerCase() : event.key;
    const name = `${event.ctrlKey ? 'Ctrl+' : ''}${event.altKey ? 'Alt+' : ''}${event.shiftKey ? 'Shift+' : ''}${key}`;
    if (!BROWSER_KEYS.has(name)) return;
    if (settings.debug && (name === 'F5' || name === 'Ctrl+r')) tell('navigate', location.href, 'reload');
    if (settings.debug && (name === 'F12' || name === 'Ctrl+Shift+i')) tell('inspect');
    event.preventDefault();
  });
  if (!settings.debug) addLast('contextmenu', (event) => event.preventDefault());

  for (const type of ['click', 'auxclick']) {
    addLast(type, (event) => {
      const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href);
      if (event.defaultPrevented || !link || link.hasAttribute('download') || event.button === 2) return;
      const wantsWindow = event.ctrlKey || event.metaKey || event.shiftKey || event.button === 1;
      if (!wantsWindow && (!link.target || link.target === '_self')) return;
      event.preventDefault();
      tell('window', link.href);
    });
  }

  // A page that leaves files alone would be replaced by them.
  addLast('dragover', (event) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
    event.dataTransfer.dropEffect = 'none';
    event.preventDefault();
  });

  navigation.addEventListener('navigate', (event) => {
    if (event.destination.sameDocument || event.downloadRequest !== null || !event.cancelable) return;
    event.preventDefault();
    tell('navigate', event.destination.url, event.navigationType);
  });

  for (const type of ['focus', 'blur']) window.addEventListener(type, () => tell(type));
  if (document.hasFocus()) tell('focus');

  const dark = matchMedia('(prefers-color-scheme: dark)');
  dark.addEventListener('change', () => tell('dark', dark.matches));
  tell('dark', dark.matches);

  const setTitle = (title) => {
    settings.title = title;
    if (document.title !== title) document.title = title;
  };
  Object.assign(globalThis, { orvikShellSetTitle: setTitle });
  document.addEventListener('DOMContentLoaded', () => {
    setTitle(settings.title);
    new MutationObserver(() => setTitle(settings.title)).observe(document.head, {
      childList: true,
      characterData: true,
      subtree: true,
    });
    if (settings.icon && !document.querySelector('link[rel~=icon]')) {
      document.head.append(Object.assign(document.createElement('link'), { rel: 'icon', href: settings.icon }));
    }
  });
}

/** What the browser would do on these belongs to a browser window. */
const BROWSER_KEYS = new Set(
  (
    'Ctrl+n Ctrl+t Ctrl+o Ctrl+p Ctrl+s Ctrl+u Ctrl+j Ctrl+h Ctrl+d Ctrl+g Ctrl+f Ctrl+r Ctrl+l Ctrl+k Ctrl+e ' +
    'Ctrl+0 Ctrl+- Ctrl++ Ctrl+= Ctrl+Shift++ Ctrl+Shift+_ Ctrl+Shift+n Ctrl+Shift+t Ctrl+Shift+p Ctrl+Shift+r ' +
    'Ctrl+Shift+i Ctrl+Shift+j Ctrl+Shift+c Ctrl+Shift+b Ctrl+Shift+o Ctrl+Shift+d Ctrl+Shift+g Ctrl+Shift+m ' +
    'Ctrl+Shift+a Ctrl+Shift+Delete Alt+ArrowLeft Alt+ArrowRight Alt+Home F1 F3 Shift+F3 F5 Shift+F5 Ctrl+F5 F6 F7 ' +
    'F11 F12 BrowserBack BrowserForward BrowserRefresh BrowserHome BrowserSearch'
  ).split(' '),
);

// The host calls it with the settings of the window.
globalThis.watchPage = watchPage;
