/*
 * Lists the settings pages for the navigator and reports the id of a clicked one. The parent owns
 * which page is selected and passes it back in; texts are translated and icons looked up by name
 * while each item is mapped.
 */
import { getSettingsItems } from '../../shared/menu-schema.ts';
import type { SettingsPageId } from '../../shared/settings-registry.ts';
import { SelectableNavigatorList } from '../app/lists/SelectableNavigatorList.tsx';
import { useT } from '../ui/i18n.ts';
import { MENU_ICONS } from '../ui/icons/menu-icons.ts';
import { createSelectionStore } from '../ui/selection/create-selection-store.ts';

export interface SettingsSubpageListProps {
  selectedSubpage: string | null;
  onSelectSubpage: (subpage: SettingsPageId) => void;
}

/**
 * Created once for the module, so it outlives the component and is the same for each mounted list.
 */
const selection = createSelectionStore();

/** The navigator's list of settings pages. */
export function SettingsSubpageList({ selectedSubpage, onSelectSubpage }: SettingsSubpageListProps) {
  const t = useT();
  return (
    <SelectableNavigatorList
      items={getSettingsItems()}
      getId={({ id }) => id}
      selection={selection}
      selectedId={selectedSubpage}
      onItemClick={({ id }) => onSelectSubpage(id)}
      containerProps={{ 'aria-label': t('sidebar.settings') }}
      mapItem={({ icon, labelKey, descriptionKey }) => {
        const Icon = MENU_ICONS[icon];
        return { icon: <Icon />, title: t(labelKey), subtitle: t(descriptionKey) };
      }}
    />
  );
}
