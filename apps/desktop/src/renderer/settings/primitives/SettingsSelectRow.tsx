/*
 * Lets the user pick one value from a list, with the kit's Select or, if searchable, with a Picker
 * that has a search field. SettingsSelectRow puts this at the right of a named row. The Picker
 * works with plain string ids, so options are turned into items for it, and an id that comes back
 * is turned into its option's value before a callback gets it.
 */
import { cx } from 'class-variance-authority';
import { ChevronsUpDown } from 'lucide-react';
import { useT } from '../../ui/i18n.ts';
import { Select, type SelectProps } from '../../ui/kit/Choice.tsx';
import { Picker } from '../../ui/kit/Picker.tsx';
import { type RowTexts, SettingsRow } from './SettingsRow.tsx';

export interface SettingsSelectProps<Value extends string> extends SelectProps<Value> {
  /** A search field above the options, for long lists. */
  searchable?: boolean | undefined;
  searchPlaceholder?: string | undefined;
}

/**
 * className is left out of the select's props because the one in RowTexts belongs to the row.
 */
export type SettingsSelectRowProps<Value extends string> = RowTexts & Omit<SettingsSelectProps<Value>, 'className'>;

export function SettingsSelectRow<Value extends string>(props: SettingsSelectRowProps<Value>) {
  const { label, description, className, inCard, ...select } = props;
  // The row's label doubles as the accessible name if it is a string. With an element as label,
  // the caller has to pass an aria-label for the select to have a name.
  const name = select['aria-label'] ?? (typeof label === 'string' ? label : undefined);
  return (
    <SettingsRow {...{ label, description, className, inCard }}>
      <SettingsSelect {...select} aria-label={name} />
    </SettingsRow>
  );
}

export function SettingsSelect<Value extends string>(props: SettingsSelectProps<Value>) {
  const { searchable, searchPlaceholder, ...select } = props;
  const { value, onValueChange, options, placeholder = 'Select...', disabled, onHover, className } = select;
  const t = useT();
  // placeholder follows the spread because select still holds the caller's own, which may be
  // undefined and would undo the default.
  if (!searchable) return <Select menuWidth={280} {...select} placeholder={placeholder} />;

  const find = (id: string) => options.find((option) => option.value === id);
  const chosen = value === undefined ? undefined : find(value);
  const name = props['aria-label'];
  // A value that is not among the options is named by itself: with the name Font and the value 'x'
  // the button is announced as "Font: x", though it shows the placeholder.
  const chosenName = typeof chosen?.label === 'string' ? chosen.label : value;
  return (
    <Picker
      align="end"
      aria-label={name}
      trigger={
        <button
          type="button"
          className={cx('select', className)}
          disabled={disabled}
          aria-label={name && `${name}: ${chosenName}`}
        >
          {chosen?.icon}
          <span className={cx('truncate', !chosen && 'text-tertiary')}>{chosen ? chosen.label : placeholder}</span>
          <ChevronsUpDown />
        </button>
      }
      groups={[
        {
          items: options.map(({ value: id, label, ...option }) => ({
            ...option,
            id,
            label: typeof label === 'string' ? label : id,
            keywords: [id],
          })),
        },
      ]}
      selectedIds={value ? [value] : []}
      searchPlaceholder={searchPlaceholder}
      emptyText={t('chat.noResults')}
      onHover={(id) => {
        const option = find(id);
        if (option) onHover?.(option.value);
      }}
      onSelect={(id) => {
        const option = find(id);
        if (option) onValueChange(option.value);
      }}
    />
  );
}
