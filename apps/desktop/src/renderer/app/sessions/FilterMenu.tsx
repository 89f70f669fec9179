/*
 * Draws the filter button of the session list and what it opens: a dropdown with a search field,
 * or on a narrow window a sheet of touch rows. Both forms get their rows from getFilterRows and
 * write through toggleRow and setRowMode into the same atom, so a filter set in one form shows in
 * the other. A row has no mode, include or exclude, and that mode decides how it is drawn and what
 * a click does. Rows that the sidebar has already fixed are pinned: they appear checked but
 * disabled. The grouping choice sits below the rows and lives in an atom of its own.
 */
import { cx } from 'class-variance-authority';
import { useAtom, useAtomValue } from 'jotai';
import { Check, CircleMinus, CirclePlus, Flag, Folder, ListFilter, X } from 'lucide-react';
import { DropdownMenu } from 'radix-ui';
import { Fragment, type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { type t as Translate, useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { Menu, MenuCheckItem, MenuHeading, MenuItem, MenuSeparator, SubMenu } from '../../ui/kit/Menu.tsx';
import { Sheet } from '../../ui/kit/Sheet.tsx';
import { useIsNarrow } from '../../ui/media.ts';
import { DrawerSeparator } from '../labels/DrawerLists.tsx';
import { LabelColorDot } from '../labels/LabelColorDot.tsx';
import { StatusIcon } from '../labels/StatusIcon.tsx';
import { getStatusDisplayName } from '../labels/status-name.ts';
import { useProjects } from '../lists/use-projects.ts';
import type { SessionFilter } from '../navigation/types.ts';
import { useAppShell } from '../session/shell-context.ts';
import type { FilterMode } from './filter.ts';
import {
  countFilters,
  type FilterChoices,
  type FilterRow,
  findPinnedLabel,
  getFilterRows,
  getPinnedFilters,
  getRowMode,
  setRowMode,
  toggleRow,
} from './filter-rows.ts';
import { groupingModeAtom, NO_FILTERS, sessionListFiltersAtom } from './list-state.ts';

/** The button in the list's header that narrows the list down further than the sidebar does. */
export function FilterMenu({ filter }: { filter: SessionFilter }) {
  const t = useT();
  const shell = useAppShell();
  const isNarrow = useIsNarrow();
  const filters = useAtomValue(sessionListFiltersAtom);
  const projects = useProjects(shell?.activeWorkspaceId ?? null);
  // Without a shell the statuses and labels are empty lists, so the menu still renders. The pinned
  // part comes from the sidebar's filter, not from the atom.
  const choices: FilterChoices = {
    sessionStatuses: shell?.sessionStatuses ?? [],
    labels: shell?.labels ?? [],
    projects: projects.map(({ config }) => config),
    pinned: getPinnedFilters(filter),
  };
  // Counts just what is stored in the atom, so a filter pinned by the sidebar alone doesn't tint
  // the icon.
  const isActive = countFilters(filters) > 0;
  // One trigger element for both forms; the sheet and the menu each receive it as their trigger.
  const button = (
    <button type="button" className="icon-button" title={t('filter.filterList')} aria-label={t('filter.filterList')}>
      <ListFilter className={cx(isActive && 'tone-accent')} />
    </button>
  );
  if (isNarrow) {
    return (
      <Sheet trigger={button} title={t('filter.filterList')}>
        <TouchFilterList choices={choices} />
      </Sheet>
    );
  }
  return (
    <Menu trigger={button} align="end" className="w-64">
      <FilterMenuContent choices={choices} />
    </Menu>
  );
}

/**
 * Keeps the search text and the highlighted index here, while the chosen filters go to the atom.
 * The highlight is an index into rows, so rows must be drawn in the order of that array. A heading
 * appears wherever a row's list differs from that of the row before, which gives one heading per
 * list as long as the rows of a list stand together.
 */
function FilterMenuContent({ choices }: { choices: FilterChoices }) {
  const t = useT();
  const [filters, setFilters] = useAtom(sessionListFiltersAtom);
  const [text, setText] = useState('');
  // -1 means that no row is highlighted; Enter then finds no row and changes nothing.
  const [highlighted, setHighlighted] = useState(-1);
  const field = useRef<HTMLInputElement>(null);
  const rows = getFilterRows(choices, text);
  // Runs once after mounting, so that the user can type without clicking the field first.
  useEffect(() => field.current?.focus(), []);

  // Real focus stays in the field while the user searches; the arrows move a drawn highlight
  // instead, and Enter acts on it.
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // Escape and Tab keep their usual effect, and keys that belong to an input method's
    // composition must not move the highlight or choose a row.
    if (event.key === 'Escape' || event.key === 'Tab' || event.nativeEvent.isComposing) return;
    // With nothing typed, the arrows leave the field and hand over to the menu's own keyboard
    // navigation. Either arrow lands on the first item that isn't disabled, which passes over
    // pinned rows. The role prefix also matches checkable items.
    if (!text.trim() && (event.key === 'ArrowDown' || event.key === 'ArrowUp')) {
      event.preventDefault();
      const menu = event.currentTarget.closest('[role="menu"]');
      event.currentTarget.blur();
      menu?.querySelector<HTMLElement>('[role^="menuitem"]:not([data-disabled])')?.focus();
      return;
    }
    // The menu would take letters for a search of its own.
    event.stopPropagation();
    // Checked after propagation has stopped, so letters stay in the field even when nothing
    // matches. It also keeps the remainder below from dividing by zero.
    const count = rows.length;
    if (count === 0) return;
    // The state changes the look, the query finds the element to scroll to. Its index fits because
    // each filter row carries data-filter-row, in either of its two forms, and headings and other
    // items don't.
    const moveTo = (index: number) => {
      setHighlighted(index);
      const elements = event.currentTarget.closest('[role="menu"]')?.querySelectorAll('[data-filter-row]');
      elements?.[index]?.scrollIntoView({ block: 'nearest' });
    };
    // Both directions wrap. With 5 rows, Down from 4 gives 5 % 5 = 0, and Up from 0 gives (0 - 1 +
    // 5) % 5 = 4; without adding the count, Up would give -1.
    if (event.key === 'ArrowDown') moveTo((highlighted + 1) % count);
    else if (event.key === 'ArrowUp') moveTo((Math.max(highlighted, 0) - 1 + count) % count);
    else if (event.key === 'Enter') {
      const row = rows[highlighted];
      // Alt turns the choice into an exclusion, as it does for a click on a row without a mode.
      if (row) setFilters(toggleRow(filters, row, event.altKey ? 'exclude' : 'include'));
    } else return;
    // Reached just for the arrows and Enter. Other keys returned above, since preventing their
    // default would stop the typing.
    event.preventDefault();
  };

  return (
    <>
      <div className="menu-top">
        <input
          ref={field}
          className="menu-search"
          placeholder={t('common.search')}
          aria-label={t('common.search')}
          value={text}
          onChange={(event) => {
            setText(event.target.value);
            // The old index would point at a different row of the new result, so the highlight
            // returns to the first match and Enter can take it at once.
            setHighlighted(0);
          }}
          onKeyDown={onKeyDown}
        />
        <MenuSeparator />
      </div>
      <PinnedFilterChips choices={choices} />
      {rows.length === 0 && <p className="menu-empty">{t('filter.noMatches')}</p>}
      {rows.map((row, index) => (
        <Fragment key={`${row.list}:${row.id}`}>
          {row.list !== rows[index - 1]?.list && <MenuHeading>{getHeading(t, row)}</MenuHeading>}
          <FilterItem
            row={row}
            mode={getRowMode(filters, row)}
            isHighlighted={index === highlighted}
            onHighlight={() => setHighlighted(index)}
            onToggle={(mode) => setFilters(toggleRow(filters, row, mode))}
            onChangeMode={(mode) => setFilters(setRowMode(filters, row, mode))}
          />
        </Fragment>
      ))}
      <MenuSeparator />
      <GroupingMenu />
      {countFilters(filters) > 0 && (
        <MenuItem icon={<X />} onSelect={() => setFilters(NO_FILTERS)}>
          {t('common.clearAll')}
        </MenuItem>
      )}
    </>
  );
}

/**
 * Serves both the dropdown and the sheet; a list that is neither statuses nor labels gets the
 * projects heading.
 */
function getHeading(t: typeof Translate, { list }: FilterRow): string {
  if (list === 'statuses') return t('sessionMenu.status');
  return list === 'labels' ? t('sessionMenu.labels') : t('sessionMenu.projects');
}

/**
 * The two check items act like radio buttons: each sets its own value whatever its checked state
 * was, so choosing the current one again doesn't clear it.
 */
function GroupingMenu() {
  const t = useT();
  const [grouping, setGrouping] = useAtom(groupingModeAtom);
  return (
    <SubMenu label={t('filter.grouping')}>
      <MenuCheckItem checked={grouping === 'date'} onCheckedChange={() => setGrouping('date')}>
        {t('filter.groupByDate')}
      </MenuCheckItem>
      <MenuCheckItem checked={grouping === 'unread'} onCheckedChange={() => setGrouping('unread')}>
        {t('filter.groupByUnread')}
      </MenuCheckItem>
    </SubMenu>
  );
}

interface FilterItemProps {
  row: FilterRow;
  mode: FilterMode | undefined;
  isHighlighted: boolean;
  onHighlight: () => void;
  /**
   * Used while the row has no mode; once it has one, changes go through onChangeMode.
   */
  onToggle: (mode: FilterMode) => void;
  /**
   * Null takes the filter off the row.
   */
  onChangeMode: (mode: FilterMode | null) => void;
}

/** Chosen, it leads to a menu of its own, in which include and exclude can be changed. */
function FilterItem({ row, mode, isHighlighted, onHighlight, onToggle, onChangeMode }: FilterItemProps) {
  // Shared by both forms of the row, because the keyboard search looks for data-filter-row.
  // Undefined rather than false leaves the selected attribute out of the DOM altogether. Pointer
  // movement sets the same highlight as the arrows, so there is one highlighted row at a time.
  const marks = {
    'data-filter-row': true,
    'data-filter-selected': isHighlighted || undefined,
    onPointerMove: onHighlight,
  };
  if (!mode) {
    return (
      <DropdownMenu.Item
        className="menu-item"
        disabled={row.isPinned}
        {...marks}
        onClick={(event) => {
          // The menu stays open, for several filters.
          event.preventDefault();
          onToggle(event.altKey ? 'exclude' : 'include');
        }}
      >
        <FilterMenuRow row={row} accessory={row.isPinned && <Check />} />
      </DropdownMenu.Item>
    );
  }
  return (
    <DropdownMenu.Sub>
      <DropdownMenu.SubTrigger
        className="menu-item"
        {...marks}
        onClick={(event) => {
          // Preventing the default keeps the click from opening the submenu; it removes the filter
          // instead, and the row then falls back to its plain form.
          event.preventDefault();
          onChangeMode(null);
        }}
      >
        <FilterMenuRow row={row} accessory={<ModeMark mode={mode} />} />
      </DropdownMenu.SubTrigger>
      <DropdownMenu.Portal>
        <DropdownMenu.SubContent className="menu min-w-[140px]" sideOffset={6} alignOffset={-4} collisionPadding={8}>
          <FilterModeMenu mode={mode} onChangeMode={onChangeMode} onRemove={() => onChangeMode(null)} />
        </DropdownMenu.SubContent>
      </DropdownMenu.Portal>
    </DropdownMenu.Sub>
  );
}

interface FilterModeMenuProps {
  mode: FilterMode;
  /**
   * Narrower than the row's own callback: null isn't accepted here, and removal has its own
   * callback.
   */
  onChangeMode: (mode: FilterMode) => void;
  onRemove: () => void;
}

function FilterModeMenu({ mode, onChangeMode, onRemove }: FilterModeMenuProps) {
  const t = useT();
  // Radix closes the whole menu after a selection unless the event's default is prevented.
  const keepOpen = (event: Event) => event.preventDefault();
  return (
    <>
      <MenuCheckItem
        icon={<CirclePlus />}
        checked={mode === 'include'}
        onCheckedChange={() => onChangeMode('include')}
        onSelect={keepOpen}
      >
        {t('filter.include')}
      </MenuCheckItem>
      <MenuCheckItem
        icon={<CircleMinus />}
        checked={mode === 'exclude'}
        onCheckedChange={() => onChangeMode('exclude')}
        onSelect={keepOpen}
      >
        {t('filter.exclude')}
      </MenuCheckItem>
      <MenuSeparator />
      <MenuItem
        icon={<X />}
        onSelect={(event) => {
          keepOpen(event);
          // The row loses its mode, so it is drawn as a plain item again and this submenu goes
          // away with its trigger.
          onRemove();
        }}
      >
        {t('common.clear')}
      </MenuItem>
    </>
  );
}

/**
 * The mode is also the end of the translation key, giving filter.include or filter.exclude, so
 * renaming a mode means renaming its key. The label tells screen readers what the icon shows.
 */
function ModeMark({ mode }: { mode: FilterMode }) {
  const t = useT();
  const Icon = mode === 'include' ? Check : X;
  return <Icon className={mode === 'include' ? 'tone-accent' : 'tone-destructive'} aria-label={t(`filter.${mode}`)} />;
}

/**
 * A label's parent path precedes its name, which tells apart labels of the same name under
 * different parents.
 */
function FilterMenuRow({ row, accessory }: { row: FilterRow; accessory?: ReactNode }) {
  return (
    <>
      <FilterRowIcon row={row} />
      <span className="menu-item-text">
        {row.list === 'labels' && row.parentPath && <span className="text-tertiary">{row.parentPath}</span>}
        {row.name}
      </span>
      {accessory}
    </>
  );
}

function FilterRowIcon({ row }: { row: FilterRow }) {
  if (row.list === 'statuses') return <StatusIcon status={row.status} />;
  return row.list === 'labels' ? <LabelColorDot label={row.label} /> : <Folder />;
}

/** What the sidebar has chosen already. */
function PinnedFilterChips({ choices }: { choices: FilterChoices }) {
  const t = useT();
  const { pinned, sessionStatuses, labels } = choices;
  // A pinned id that is no longer among the statuses finds nothing and simply gets no chip.
  const status = sessionStatuses.find(({ id }) => id === pinned.pinnedStatusId);
  const label = findPinnedLabel(labels, pinned);
  // Avoids an empty padded box above the rows when the sidebar pins none of the three.
  if (!pinned.pinnedFlagged && !status && !label) return null;
  return (
    <div className="flex flex-wrap gap-1 px-2 pt-1 pb-2">
      {pinned.pinnedFlagged && <FilterChip icon={<Flag className="icon-small" />} label={t('sidebar.flagged')} />}
      {status && <FilterChip icon={<StatusIcon status={status} size={14} />} label={getStatusDisplayName(status)} />}
      {label && <FilterChip icon={<LabelColorDot label={label} />} label={label.name} />}
    </div>
  );
}

/**
 * A plain span, not a button: the chip reports the sidebar's choice and can't be removed from
 * here.
 */
function FilterChip({ icon, label }: { icon: ReactNode; label: string }) {
  return (
    <span className="label-chip max-w-full">
      {icon}
      <span className="truncate">{label}</span>
      <Check className="icon-tiny" />
    </span>
  );
}

/**
 * Has no search, so it asks for the rows without a text. A tap on a row passes include, as there
 * is no Alt key to rely on; exclusion is reached through the second button of a row that already
 * has a mode.
 */
function TouchFilterList({ choices }: { choices: FilterChoices }) {
  const t = useT();
  const [filters, setFilters] = useAtom(sessionListFiltersAtom);
  const [grouping, setGrouping] = useAtom(groupingModeAtom);
  return (
    <>
      {getFilterRows(choices).map((row, index, rows) => (
        <Fragment key={`${row.list}:${row.id}`}>
          {row.list !== rows[index - 1]?.list && <div className="menu-heading">{getHeading(t, row)}</div>}
          <TouchFilterRow
            icon={<FilterRowIcon row={row} />}
            label={row.name}
            mode={getRowMode(filters, row)}
            pinned={row.isPinned}
            onTap={() => setFilters(toggleRow(filters, row, 'include'))}
            onModeTap={() => {
              // Swaps the two modes: include becomes exclude, exclude becomes include. It never
              // clears the filter, which is left to a tap on the row itself.
              const mode = getRowMode(filters, row) === 'include' ? 'exclude' : 'include';
              setFilters(setRowMode(filters, row, mode));
            }}
          />
        </Fragment>
      ))}
      <DrawerSeparator />
      <div className="menu-heading">{t('filter.grouping')}</div>
      <TouchFilterRow
        label={t('filter.groupByDate')}
        radioSelected={grouping === 'date'}
        onTap={() => setGrouping('date')}
      />
      <TouchFilterRow
        label={t('filter.groupByUnread')}
        radioSelected={grouping === 'unread'}
        onTap={() => setGrouping('unread')}
      />
    </>
  );
}

/**
 * Serves two kinds of row: filters pass mode, pinned and onModeTap, grouping choices pass
 * radioSelected.
 */
interface TouchFilterRowProps {
  icon?: ReactNode;
  label: string;
  mode?: FilterMode | undefined;
  pinned?: boolean | undefined;
  radioSelected?: boolean | undefined;
  onTap: () => void;
  onModeTap?: (() => void) | undefined;
}

/**
 * The mode switch is a sibling of the row's button, since HTML doesn't allow a button inside
 * another. It appears only with a mode, so grouping rows don't get one. An excluded row also
 * counts as pressed, because any mode other than undefined does.
 */
function TouchFilterRow({ icon, label, mode, pinned, radioSelected, onTap, onModeTap }: TouchFilterRowProps) {
  const t = useT();
  return (
    <div className={cx('flex items-center', pinned && 'opacity-60')}>
      <button
        type="button"
        className="menu-item"
        disabled={pinned}
        aria-pressed={pinned || radioSelected || mode !== undefined}
        onClick={onTap}
      >
        {icon}
        <span className="menu-item-text">{label}</span>
        {pinned && <Check />}
        {radioSelected && <Check className="tone-accent" />}
      </button>
      {mode && (
        <IconButton
          label={t(mode === 'include' ? 'filter.switchToExclude' : 'filter.switchToInclude')}
          className={cx(mode === 'exclude' && 'bg-destructive-tint')}
          onClick={onModeTap}
        >
          {mode === 'include' ? <Check className="tone-accent" /> : <X className="tone-destructive" />}
        </IconButton>
      )}
    </div>
  );
}
