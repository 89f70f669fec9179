/*
 * Shows a read-only table that pairs each icon with its tool and the commands it stands for. The
 * mappings come through the bridge, and an empty list gives a line of text instead of a table with
 * bare headings. Changes are made in the edit popover, not in the table.
 */
import { EditPopover } from '../../chat/composer/EditPopover.tsx';
import { getEditConfig } from '../../chat/composer/edit-configs.ts';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { useServerValue } from '../../ui/use-server-value.ts';
import { SettingsCard, SettingsSection } from '../primitives/SettingsSection.tsx';

/**
 * Derived from what the bridge method resolves to, one element of its list, so a change to that
 * result shows up here as a type error.
 */
type Mapping = Awaited<ReturnType<ReturnType<typeof bridge>['getToolIconMappings']>>[number];

/**
 * One shared array, so the hook doesn't get a new empty list on each render.
 */
const NO_MAPPINGS: readonly Mapping[] = [];
/**
 * Defined once for the same reason; a function written inside the component would be a new one
 * each time.
 */
const loadMappings = () => bridge().getToolIconMappings();

/** Which icons the log shows for commands. */
export function ToolIcons() {
  const t = useT();
  const [mappings] = useServerValue(NO_MAPPINGS, loadMappings);
  return (
    <SettingsSection
      title={t('settings.appearance.toolIcons')}
      description={t('settings.appearance.toolIconsDesc')}
      action={
        <EditPopover
          {...getEditConfig('edit-tool-icons')}
          align="end"
          trigger={<Button>{t('settings.appearance.editFile')}</Button>}
        />
      }
    >
      <SettingsCard className="tool-icons">
        {mappings.length === 0 ? (
          <p className="row text-tertiary">{t('settings.appearance.noToolIcons')}</p>
        ) : (
          <table>
            <thead>
              <tr>
                <th>{t('settings.appearance.iconHeader')}</th>
                <th>{t('settings.appearance.toolHeader')}</th>
                <th>{t('settings.appearance.commandsHeader')}</th>
              </tr>
            </thead>
            <tbody>
              {mappings.map(({ id, displayName, iconDataUrl, commands }) => (
                <tr key={id}>
                  <td>
                    <img src={iconDataUrl} alt="" />
                  </td>
                  <td>{displayName}</td>
                  <td>
                    <code>{commands.join(', ')}</code>
                  </td>
                </tr>
              ))}
            </tbody>
          </table>
        )}
      </SettingsCard>
    </SettingsSection>
  );
}
