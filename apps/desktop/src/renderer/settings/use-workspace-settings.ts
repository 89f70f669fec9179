import type { WorkspaceSettings } from '@orvik/shared/protocol/areas/workspaces';
import { useStoredWorkspaceSettings } from '../app/session/workspaces.ts';
import { bridge } from '../ui/bridge.ts';
import { reportFailedSave } from './use-setting.ts';

/** Null takes the workspace's own value away. The name is for the message about a failure. */
export type SaveWorkspaceSetting = <Key extends keyof WorkspaceSettings>(
  key: Key,
  value: WorkspaceSettings[Key] | null,
  name: string,
) => Promise<void>;

/** The settings of a workspace, null until they are there. A change shows at once. */
export function useWorkspaceSettings(
  workspaceId: string | undefined,
): [WorkspaceSettings | null, SaveWorkspaceSetting] {
  const [settings, , setSettings] = useStoredWorkspaceSettings(workspaceId);
  const save: SaveWorkspaceSetting = async (key, value, name) => {
    if (!workspaceId || !settings) return;
    setSettings((now) => now && { ...now, [key]: value ?? undefined });
    try {
      await bridge().updateWorkspaceSetting(workspaceId, key, value);
    } catch (error) {
      setSettings((now) => now && { ...now, [key]: settings[key] });
      reportFailedSave(name, error);
    }
  };
  return [settings, save];
}
