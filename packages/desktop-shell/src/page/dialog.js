// Draws a dialog over a window's page, in a world of its own. The host calls these functions and waits for their answers.

/** Answers the index of the button; `cancelId` when the dialog is dismissed. */
function showMessageBox({ type, buttons, defaultId, cancelId, title, message, detail }) {
  const { dialog, close, done } = openDialog(title || message, cancelId);
  dialog.setAttribute('role', type === 'warning' || type === 'error' ? 'alertdialog' : 'dialog');
  if (title && title !== message) dialog.append(element('h2', title));
  dialog.append(element('p', message));
  if (detail) dialog.append(element('p', detail, 'detail'));
  dialog.append(buttonRow(buttons, defaultId, close));
  return done;
}

/**
 * Shows one folder. Answers what the user did: `{ folder }` to go there, with `isChosen` to take it if it exists,
 * `{ paths }` when something was chosen, or null.
 * `saveName` is the suggested name when a file is to be saved.
 */
function showFolder({ title, path, parent, entries, wantsFolder, several, saveName, texts }) {
  const { dialog, close, done } = openDialog(title, null);
  dialog.append(element('h2', title));
  const place = dialog.appendChild(element('input'));
  place.value = path;
  place.setAttribute('aria-label', texts.path);
  place.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter') return;
    // Else the key would press the button that gets the focus back.
    event.preventDefault();
    close({ folder: place.value });
  });
  const list = dialog.appendChild(element('div', '', 'list'));
  list.setAttribute('role', 'listbox');
  const chosen = new Set();
  if (parent) list.append(entryButton('..', () => close({ folder: parent })));
  for (const { name, path: entryPath, isFolder } of entries) {
    const button = entryButton(isFolder ? `${name}/` : name, () => {
      if (isFolder) return close({ folder: entryPath });
      if (saveName !== undefined) {
        nameField.value = name;
        return;
      }
      if (!several) for (const other of list.children) other.removeAttribute('aria-selected');
      if (!several) chosen.clear();
      if (!chosen.delete(entryPath)) chosen.add(entryPath);
      button.setAttribute('aria-selected', String(chosen.has(entryPath)));
    });
    list.append(button);
  }
  const nameField = element('input');
  if (saveName !== undefined) {
    nameField.value = saveName;
    nameField.setAttribute('aria-label', texts.name);
    dialog.append(nameField);
  }
  dialog.append(
    buttonRow([texts.cancel, texts.choose], 1, (index) => {
      if (index === 0) return close(null);
      if (saveName !== undefined) return nameField.value && close({ name: nameField.value });
      if (wantsFolder) return close(place.value === path ? { paths: [path] } : { folder: place.value, isChosen: true });
      if (chosen.size > 0) close({ paths: [...chosen] });
    }),
  );
  return done;
}

function entryButton(text, onClick) {
  const button = element('button', text);
  button.type = 'button';
  button.setAttribute('role', 'option');
  button.addEventListener('click', onClick);
  return button;
}

function buttonRow(labels, defaultId, onChoose) {
  const row = element('div', '', 'buttons');
  for (const [index, label] of labels.entries()) {
    const button = row.appendChild(element('button', label));
    button.type = 'button';
    button.autofocus = index === defaultId;
    button.addEventListener('click', () => onChoose(index));
  }
  return row;
}

function element(tag, text = '', className = '') {
  return Object.assign(document.createElement(tag), { textContent: text, className });
}

function openDialog(name, dismissed) {
  const host = document.createElement('div');
  const root = host.attachShadow({ mode: 'closed' });
  root.adoptedStyleSheets = [styles()];
  const dialog = root.appendChild(document.createElement('dialog'));
  dialog.setAttribute('aria-label', name);
  const { promise: done, resolve } = Promise.withResolvers();
  let giveFocusBack;
  const close = (answer) => {
    host.remove();
    giveFocusBack();
    resolve(answer);
  };
  dialog.addEventListener('cancel', (event) => {
    event.preventDefault();
    close(dismissed);
  });
  // To the page, whose shortcuts rest meanwhile, a press in here would be one beside its own dialogs, which close on it.
  const types = ['keydown', 'keyup', 'keypress', 'pointerdown', 'mousedown', 'click', 'focusin', 'focusout'];
  for (const type of types) host.addEventListener(type, (event) => event.stopPropagation());
  // Its content follows in the same task, so the default button is there when it opens.
  queueMicrotask(() => {
    giveFocusBack = keepFocus();
    document.documentElement.append(host);
    dialog.showModal();
  });
  return { dialog, close, done };
}

/** A dialog's own `close` gives the focus back without the caret, and what is typed then goes nowhere. */
function keepFocus() {
  const focused = document.activeElement;
  const selection = getSelection();
  const range = focused?.isContentEditable && selection.rangeCount > 0 ? selection.getRangeAt(0) : null;
  return () => {
    focused?.focus({ preventScroll: true });
    if (range) selection.setBaseAndExtent(range.startContainer, range.startOffset, range.endContainer, range.endOffset);
  };
}

function styles() {
  const sheet = new CSSStyleSheet();
  // The colours and letters of the page, where it has them.
  sheet.replaceSync(`
    :host { all: initial; color-scheme: inherit; }
    dialog {
      --line: var(--border-strong, #8886);
      box-sizing: border-box; width: min(30rem, 90vw); padding: 1rem; border: 0; border-radius: 14px;
      font: 13px / 20px var(--font-sans, system-ui, sans-serif); color: var(--text, CanvasText);
      background: var(--surface-floating, Canvas); box-shadow: var(--shadow-dialog, 0 1rem 3rem #0006);
      overflow-wrap: anywhere;
    }
    dialog::backdrop { background: var(--scrim, #0005); }
    h2 { margin: 0 0 0.75rem; font: inherit; font-weight: 550; }
    p { margin: 0 0 0.5rem; white-space: pre-wrap; }
    .detail { color: var(--text-secondary, GrayText); }
    .buttons { display: flex; justify-content: flex-end; flex-wrap: wrap; gap: 0.5rem; margin-top: 1rem; }
    button {
      padding: 3px 11px; border: 1px solid var(--line); border-radius: 6px; font: inherit; font-weight: 500;
      color: inherit; background: none;
    }
    button:hover { background: var(--fill-hover, #8882); }
    .buttons button[autofocus] {
      border-color: transparent; color: var(--on-accent, AccentColorText);
      background: var(--accent-solid, AccentColor);
    }
    :focus-visible { outline: 2px solid var(--focus-ring, AccentColor); outline-offset: 1px; }
    input {
      box-sizing: border-box; width: 100%; margin: 0 0 0.5rem; padding: 3px 9px;
      border: 1px solid var(--border-control, #8886); border-radius: 6px; font: inherit; color: inherit;
      background: transparent;
    }
    .list { height: 16rem; margin: 0 0 0.5rem; padding: 4px; border: 1px solid var(--line); border-radius: 10px; overflow: auto; }
    .list button { display: block; width: 100%; border: 0; font-weight: 400; text-align: start; }
    .list button:focus-visible { outline-offset: -2px; }
    .list button[aria-selected='true'] { background: var(--fill-selected, #8884); }
  `);
  return sheet;
}

// The host calls one of them.
globalThis.dialogs = { showMessageBox, showFolder };
