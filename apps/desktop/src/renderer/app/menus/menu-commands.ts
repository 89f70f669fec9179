/*
 * Maps menu roles to calls across the bridge and picks the shortcut text for the current platform.
 */
import type { MenuRole } from '../../../shared/menu-schema.ts';
import { bridge } from '../../ui/bridge.ts';
import { isMac } from '../../ui/platform.ts';

/** What the items of the schema do that every system does by itself. */
const ROLE_COMMANDS: Readonly<Record<MenuRole, () => Promise<void>>> = {
  undo: () => bridge().menuUndo(),
  redo: () => bridge().menuRedo(),
  cut: () => bridge().menuCut(),
  copy: () => bridge().menuCopy(),
  paste: () => bridge().menuPaste(),
  selectAll: () => bridge().menuSelectAll(),
  zoomIn: () => bridge().menuZoomIn(),
  zoomOut: () => bridge().menuZoomOut(),
  resetZoom: () => bridge().menuZoomReset(),
  minimize: () => bridge().menuMinimize(),
  zoom: () => bridge().menuMaximize(),
};

/**
 * Returns at once; a rejected command ends in the console.
 */
export function runRole(role: MenuRole): void {
  ROLE_COMMANDS[role]().catch((error) => console.error(`[AppMenu] Failed to run ${role}:`, error));
}

export function getShortcutDisplay(item: { shortcutDisplayMac: string; shortcutDisplayOther: string }): string {
  return isMac ? item.shortcutDisplayMac : item.shortcutDisplayOther;
}
