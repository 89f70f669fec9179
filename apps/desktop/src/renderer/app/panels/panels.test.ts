/*
 * Checks the panel stack, the resizing arithmetic and the saved address together. The stack tests
 * run the write atoms against a jotai store and read the result back through small helpers for
 * routes, ids and focus. Each step builds on the stack that the steps before it have left, so
 * their order within a test matters.
 */
import { createStore } from 'jotai';
import { beforeEach, expect, test } from 'vitest';
import { focusedPanelIdAtom, listRouteAtom, panelStackAtom } from './atoms.ts';
import { readLayout, writeLayout } from './layout-query.ts';
import { applyPanelLayoutAtom, closePanelAtom, openPanelAtom } from './panel-stack.ts';
import { movePanelBorder } from './resize.ts';

let store = createStore();
beforeEach(() => {
  store = createStore();
});
const panels = () => store.get(panelStackAtom);
const routes = () => panels().map(({ route }) => route);
const focusedRoute = () => panels().find(({ id }) => id === store.get(focusedPanelIdAtom))?.route;
const session = (id: string) => `allSessions/session/${id}`;
const apply = (ids: string[], focusedIndex?: number) =>
  store.set(applyPanelLayoutAtom, {
    entries: ids.map((id) => ({ route: session(id), proportion: 0.5 })),
    focusedIndex,
  });

test('a layout is applied once, and panels that change places stay the same', () => {
  expect(apply([])).toBe(false);
  // Index 7 is cut to 1, the last panel.
  expect(apply(['a', 'b'], 7)).toBe(true);
  expect(focusedRoute()).toBe(session('b'));
  const [a, b] = panels().map(({ id }) => id);
  // Routes and proportions are the same, so no change is reported, yet the missing index counts as
  // 0 and the focus moves to a.
  expect(apply(['a', 'b'])).toBe(false);
  expect(focusedRoute()).toBe(session('a'));
  apply(['b', 'a']);
  expect(panels().map(({ id }) => id)).toEqual([b, a]);
  // The second place had a, whose route is gone: c takes over its id, and d, with no panel at its
  // place, gets a new one.
  apply(['b', 'c', 'd']);
  expect(panels().map(({ id }) => id)).toEqual([b, a, expect.any(String)]);
});

test('a session is in one panel only, and settings cover it until they close', () => {
  store.set(openPanelAtom, session('a'));
  store.set(openPanelAtom, session('b'), { newPanel: true });
  store.set(openPanelAtom, 'flagged/session/a');
  expect([routes(), focusedRoute()]).toEqual([['flagged/session/a', session('b')], 'flagged/session/a']);

  store.set(listRouteAtom, 'flagged');
  store.set(openPanelAtom, 'settings/app');
  store.set(listRouteAtom, 'settings');
  // Both settings routes share a key, so the page is replaced in place and still remembers flagged
  // and the session below it.
  store.set(openPanelAtom, 'settings/ai');
  expect(routes()).toEqual(['settings/ai', session('b')]);
  const close = () => store.set(closePanelAtom, store.get(focusedPanelIdAtom) ?? '');
  close();
  expect([routes(), store.get(listRouteAtom)]).toEqual([['flagged/session/a', session('b')], 'flagged']);
  close();
  expect(focusedRoute()).toBe(session('b'));
  close();
  expect([routes(), store.get(focusedPanelIdAtom)]).toEqual([[], null]);
});

test.each([
  [100, [0.6, 0.4]],
  [-900, [0.4, 0.6]],
  [900, [0.6, 0.4]],
])('a border moved by %d keeps both panels usable', (by, [left = 0, right = 0]) => {
  // The widths make 1000 and the shares 1, so the left width is held between 400 and 600. A move
  // by 100 gives 600, or 0.6; one by -900 stops at 400, or 0.4.
  const moved = movePanelBorder({ leftWidth: 500, rightWidth: 500, leftProportion: 0.7, rightProportion: 0.3 }, by);
  expect(moved.leftProportion).toBeCloseTo(left);
  expect(moved.rightProportion).toBeCloseTo(right);
});

test('the address of a window keeps its layout and everything else', () => {
  const layout = {
    list: 'label/a%2Fb',
    panels: [
      { route: 'label/a%2Fb/session/s1', proportion: 0.333 },
      { route: 'settings/ai', proportion: 0.667 },
    ],
    focusedIndex: 1,
  };
  const query = writeLayout('?workspaceId=w&panel=old', layout);
  expect(new URLSearchParams(query).get('workspaceId')).toBe('w');
  expect(readLayout(`?${query}`)).toEqual(layout);
  expect(readLayout('?panel=nonsense&panel=0%20x&active=x')).toEqual({
    list: 'allSessions',
    panels: [],
    focusedIndex: 0,
  });
});
