/*
 * Edits the active workspace: its name, icon and location, and the defaults for its chats.
 * `WorkspacePage` finds the workspace in the shell, loads its settings once and hands the same
 * `settings` and `save` to both sections. Permission modes, folder and the local MCP switch are
 * saved as soon as they are chosen, while the name waits until its field loses focus. The shell
 * keeps its own list of workspaces, so a new name or icon is followed by a refresh of that list.
 */
import {
  availablePermissionModes,
  DEFAULT_PERMISSION_MODES,
  type PermissionMode,
} from '@orvik/shared/agent/mode-types';
import type { Workspace } from '@orvik/shared/config/stored-config';
import type { WorkspaceSettings } from '@orvik/shared/protocol/areas/workspaces';
import { Building2 } from 'lucide-react';
import { useRef, useState } from 'react';
import { useAppShell } from '../../app/session/shell-context.ts';
import { MODE_ICONS } from '../../chat/composer/PermissionModePicker.tsx';
import { useFolderPicker } from '../../chat/composer/use-folder-picker.tsx';
import { usePlatformActions } from '../../markdown/platform-actions.ts';
import { bridge } from '../../ui/bridge.ts';
import { useHotkeys } from '../../ui/hotkeys/HotkeyProvider.tsx';
import { useT } from '../../ui/i18n.ts';
import { ImageWithFallback } from '../../ui/icons/EntityIcon.tsx';
import { useWorkspaceIcon } from '../../ui/icons/workspace-icon.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { Checkbox } from '../../ui/kit/Choice.tsx';
import { SettingsInputRow } from '../primitives/SettingsInput.tsx';
import { SettingsRow, SettingsToggleRow } from '../primitives/SettingsRow.tsx';
import { SettingsCard, SettingsSection } from '../primitives/SettingsSection.tsx';
import { SettingsSelectRow } from '../primitives/SettingsSelectRow.tsx';
import { reportFailedSave } from '../use-setting.ts';
import { type SaveWorkspaceSetting, useWorkspaceSettings } from '../use-workspace-settings.ts';

/** The open workspace: how it is called, and what its chats begin with. */
export function WorkspacePage() {
  const shell = useAppShell();
  const workspace = shell?.workspaces.find(({ id }) => id === shell.activeWorkspaceId);
  // Called even without a workspace, since hooks must run in the same order on every render; the
  // early return has to stay below it.
  const [settings, save] = useWorkspaceSettings(workspace?.id);
  // Waiting for the settings also matters to `Identity`, which copies the name into its state when
  // it mounts.
  if (!workspace || !settings) return null;
  return (
    <>
      <Identity workspace={workspace} settings={settings} save={save} />
      <Defaults settings={settings} save={save} />
    </>
  );
}

interface PartProps {
  settings: WorkspaceSettings;
  save: SaveWorkspaceSetting;
}

function Identity({ workspace, settings, save }: PartProps & { workspace: Workspace }) {
  const t = useT();
  const shell = useAppShell();
  // The reveal function may be absent, and then the location is shown without a button.
  const { onRevealInFinder, fileManagerName = '' } = usePlatformActions();
  // A draft, so that typing doesn't save at each key.
  const [name, setName] = useState(settings.name);
  const nameLabel = t('workspace.nameLabel');
  // Runs on blur. With "Lab" stored, leaving " Lab " puts "Lab" in the field and saves nothing; an
  // empty field gets the stored name back.
  const rename = async () => {
    const wanted = name.trim();
    setName(wanted || settings.name);
    if (!wanted || wanted === settings.name) return;
    await save('name', wanted, nameLabel);
    // Comes after the awaited save, so that the refreshed list can include the new name.
    await shell?.onRefreshWorkspaces();
  };
  return (
    <SettingsSection title={t('settings.workspace.title')}>
      <SettingsCard>
        <SettingsInputRow label={nameLabel} value={name} onChange={setName} onBlur={() => void rename()} />
        <IconRow workspace={workspace} />
        {!workspace.remoteServer && (
          <SettingsRow label={t('workspace.locationLabel')} description={workspace.rootPath}>
            {onRevealInFinder && (
              <Button onClick={() => onRevealInFinder(workspace.rootPath)}>
                {t('sessionMenu.showInFileManager', { fileManager: fileManagerName })}
              </Button>
            )}
          </SettingsRow>
        )}
      </SettingsCard>
    </SettingsSection>
  );
}

/**
 * The visible button forwards its click to a hidden file input, which gives the browser's file
 * chooser without its standard look.
 */
function IconRow({ workspace }: { workspace: Workspace }) {
  const t = useT();
  const shell = useAppShell();
  const icon = useWorkspaceIcon(workspace);
  const input = useRef<HTMLInputElement>(null);
  // Reading, writing and refreshing share one catch, so a failure in any of them is reported under
  // the icon's label.
  const upload = async (file: File) => {
    try {
      // The stored name keeps only the extension, in lower case: "Logo.PNG" becomes `icon.png`.
      // `split` returns at least one part, so the fallback to an empty string is there for the
      // type checker.
      const extension = file.name.split('.').at(-1)?.toLowerCase() ?? '';
      const base64 = await readBase64(file);
      await bridge().writeWorkspaceImage(workspace.id, `icon.${extension}`, base64, file.type);
      await shell?.onRefreshWorkspaces();
    } catch (error) {
      reportFailedSave(t('settings.workspace.icon'), error);
    }
  };
  return (
    <SettingsRow
      label={t('settings.workspace.icon')}
      description={t('settings.workspace.iconDesc')}
      action={<Button onClick={() => input.current?.click()}>{t('common.change')}</Button>}
    >
      <span className="workspace-icon">
        {icon ? <ImageWithFallback src={icon} alt="" fallback={<Building2 />} /> : <Building2 />}
      </span>
      <input
        ref={input}
        type="file"
        hidden
        accept=".png,.jpg,.jpeg,.webp,.svg,.gif"
        aria-label={t('settings.workspace.icon')}
        onChange={({ target }) => {
          // Must be read before the value is cleared, because clearing it also empties the input's
          // file list.
          const file = target.files?.[0];
          // The same file can be chosen again.
          target.value = '';
          // There is no file when the selection is empty, and then the icon stays as it is.
          if (file) void upload(file);
        }}
      />
    </SettingsRow>
  );
}

/**
 * Each control saves a single key and passes the matching label from `names`. The values shown
 * come from `settings`, with no draft in between.
 */
function Defaults({ settings, save }: PartProps) {
  const t = useT();
  const keys = useHotkeys().getHotkeyDisplay('chat.cyclePermissionMode');
  const names = {
    permissionMode: t('mode.permissionMode'),
    cyclablePermissionModes: t('settings.workspace.cyclableModes'),
    workingDirectory: t('chat.workingDirectory'),
    localMcpEnabled: t('settings.workspace.localMcp'),
  };
  // The picker reports the folder through `onChoose`. Its `dialog` must stay rendered at the end
  // of the section for anything it shows to appear.
  const folders = useFolderPicker({
    onChoose: (path) => void save('workingDirectory', path, names.workingDirectory),
  });
  // These fallbacks apply only to undefined values and are for display; they aren't written to the
  // settings.
  const { permissionMode = 'safe', cyclablePermissionModes = DEFAULT_PERMISSION_MODES, workingDirectory } = settings;
  const modes = availablePermissionModes(false, permissionMode);
  // Rebuilds the list from `modes` instead of adding or removing an entry, so the saved order is
  // that of `modes`, whatever order the user ticked them in, and entries outside `modes` drop out.
  const toggleMode = (mode: PermissionMode, isChosen: boolean) => {
    const chosen = modes.filter((each) => (each === mode ? isChosen : cyclablePermissionModes.includes(each)));
    // At least two modes must remain. With `a` and `b` chosen, ticking `c` saves all three, but
    // unticking `b` would leave one and saves nothing. The check boxes enforce the same limit by
    // disabling chosen modes when only two are left.
    if (chosen.length >= 2) void save('cyclablePermissionModes', chosen, names.cyclablePermissionModes);
  };
  return (
    <SettingsSection title={t('settings.workspace.defaults')} description={t('settings.workspace.defaultsDesc')}>
      <SettingsCard>
        <SettingsSelectRow
          label={names.permissionMode}
          description={t('settings.workspace.permissionModeDesc')}
          value={permissionMode}
          onValueChange={(mode) => void save('permissionMode', mode, names.permissionMode)}
          options={modes.map((mode) => ({
            value: mode,
            label: t(`mode.${mode}`),
            description: t(`mode.description.${mode}`),
            icon: MODE_ICONS[mode],
          }))}
        />
        <SettingsRow
          label={names.cyclablePermissionModes}
          description={t('settings.workspace.cyclableModesDesc', { keys: keys?.join(' ') ?? '' })}
        >
          <span className="flex flex-wrap justify-end gap-x-4 gap-y-1">
            {modes.map((mode) => {
              const isChosen = cyclablePermissionModes.includes(mode);
              return (
                // biome-ignore lint/a11y/noLabelWithoutControl: the check box is inside
                <label key={mode} className="flex items-center gap-2">
                  <Checkbox
                    checked={isChosen}
                    disabled={isChosen && cyclablePermissionModes.length <= 2}
                    onCheckedChange={(checked) => toggleMode(mode, checked === true)}
                  />
                  {t(`mode.shortName.${mode}`)}
                </label>
              );
            })}
          </span>
        </SettingsRow>
        <SettingsRow
          label={names.workingDirectory}
          description={workingDirectory || t('settings.workspace.noFolder')}
          action={<Button onClick={() => void folders.browse()}>{t('common.change')}</Button>}
        >
          {workingDirectory && (
            <Button variant="ghost" onClick={() => void save('workingDirectory', null, names.workingDirectory)}>
              {t('common.clear')}
            </Button>
          )}
        </SettingsRow>
        <SettingsToggleRow
          label={names.localMcpEnabled}
          description={t('settings.workspace.localMcpDesc')}
          checked={settings.localMcpEnabled}
          onCheckedChange={(isEnabled) => void save('localMcpEnabled', isEnabled, names.localMcpEnabled)}
        />
      </SettingsCard>
      {folders.dialog}
    </SettingsSection>
  );
}

/**
 * Wraps the event-based `FileReader` in a promise. A read error rejects it and so reaches the
 * catch in `upload`.
 */
async function readBase64(file: File): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const reader = new FileReader();
  // The reader yields a data URL. Everything up to the first comma is removed, so
  // "data:image/png;base64,AAAA" becomes "AAAA"; base64 has no commas, so the content isn't cut.
  reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,/, ''));
  reader.onerror = () => reject(reader.error);
  // The handlers are set before reading starts, so neither outcome can be missed.
  reader.readAsDataURL(file);
  return promise;
}
