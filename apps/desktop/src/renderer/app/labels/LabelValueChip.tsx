/*
 * Draws one label of a session as a chip with a popover in which its value is edited or the label
 * is taken off. Text being typed stays in the form's own state; on saving, the chip closes the
 * popover and hands a complete new list of entries to its owner. The chip keeps no copy of the
 * labels, so it shows the new value once the owner passes it back in.
 */
import type { LabelNode } from '@orvik/shared/labels/types';
import { validateLabelValue } from '@orvik/shared/labels/values';
import { cx } from 'class-variance-authority';
import { type CSSProperties, type FormEvent, useState } from 'react';
import { useT } from '../../ui/i18n.ts';
import { Button } from '../../ui/kit/Button.tsx';
import { TextField } from '../../ui/kit/Field.tsx';
import { useOpenState } from '../../ui/kit/open-state.ts';
import { Popover, type PopoverProps } from '../../ui/kit/Popover.tsx';
import { entityColorToCss } from '../../ui/theme/entity-color.ts';
import { useAppShell } from '../session/shell-context.ts';
import { formatLabelValue, replaceLabelEntry, VALUE_TYPE_ICONS } from './label-value.ts';

export interface LabelValueChipProps extends Pick<PopoverProps, 'open' | 'onOpenChange'> {
  label: LabelNode;
  rawValue?: string | undefined;
  /** All label entries of the session. */
  sessionLabels: readonly string[];
  /**
   * Receives the whole list with the change made, not just the changed entry.
   */
  onLabelsChange: (labels: string[]) => void;
  /** Which entry the chip stands for; without it a change is for all entries of the label. */
  entryIndex?: number | undefined;
  popoverSide?: PopoverProps['side'];
}

/** A label of a session, whose value can be changed in a popover. */
export function LabelValueChip(props: LabelValueChipProps) {
  const { label, rawValue, sessionLabels, onLabelsChange, entryIndex, popoverSide } = props;
  const shell = useAppShell();
  const [isOpen, setOpen] = useOpenState(props.open, props.onOpenChange);
  // A string replaces the value and null takes the entry off. Without an index, null turns
  // due::2026-01-02, web, due::2026-01-03 into web alone.
  const change = (value: string | null) => {
    setOpen(false);
    onLabelsChange(replaceLabelEntry(sessionLabels, label, { entryIndex, value }));
  };

  // An empty raw value counts as none: the chip then shows the icon of the value type where the
  // value would be.
  const value = rawValue ? formatLabelValue(rawValue, label.valueType) : '';
  // A link gets a button of its own beside the popover's trigger, so that clicking the address
  // opens it while clicking the name edits it. It has to open the raw value, because the formatted
  // one has lost its scheme.
  const link = label.valueType === 'link' && rawValue ? rawValue : undefined;
  const color = entityColorToCss(label.color);
  // The cast lets a custom property past CSSProperties, which does not list it. Without a colour
  // the property is left unset, not set to something empty.
  const style: CSSProperties = color ? { ['--label' as string]: color } : {};
  const TypeIcon = label.valueType && VALUE_TYPE_ICONS[label.valueType];
  return (
    // The focus stays where it is, such as in the message that is being written.
    // biome-ignore lint/a11y/noStaticElementInteractions: the buttons inside are what acts
    <span
      className="label-chip max-w-35 gap-1 max-wide:h-6"
      style={style}
      title={value ? `${label.name} · ${value}` : label.name}
      onMouseDown={(event) => event.preventDefault()}
    >
      <Popover
        open={isOpen}
        onOpenChange={setOpen}
        side={popoverSide}
        aria-label={label.name}
        trigger={
          <button type="button" className={cx('flex items-center gap-1', link ? 'flex-none' : 'min-w-0')}>
            <span className={cx('truncate', value && 'max-w-16 flex-none')}>{label.name}</span>
            {(value || TypeIcon) && <span className="text-tertiary">·</span>}
            {value && !link && <span className="truncate">{value}</span>}
            {!value && TypeIcon && <TypeIcon className="size-2.5" />}
          </button>
        }
      >
        <LabelValueForm label={label} rawValue={rawValue} onSave={change} onRemove={() => change(null)} />
      </Popover>
      {link && (
        <button
          type="button"
          className="min-w-0 truncate hover:underline"
          title={link}
          onClick={() => shell?.onOpenUrl(link)}
        >
          {value}
        </button>
      )}
    </span>
  );
}

interface LabelValueFormProps {
  label: LabelNode;
  rawValue?: string | undefined;
  onSave: (value: string) => void;
  onRemove: () => void;
}

/**
 * The raw value only seeds the state when the form mounts; a later change of the prop does not
 * overwrite what is being typed. A label without a value type gets neither field nor save button,
 * just the one for removing it.
 */
function LabelValueForm({ label, rawValue = '', onSave, onRemove }: LabelValueFormProps) {
  const t = useT();
  const [value, setValue] = useState(rawValue);
  const { valueType } = label;
  const trimmed = value.trim();
  // Blank text is refused before the type is checked, so saving cannot leave an entry with an
  // empty value.
  const isValid = trimmed !== '' && validateLabelValue(trimmed, valueType);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (isValid) onSave(trimmed);
  };
  // A date input accepts plain dates like 2026-01-02 and would show 2026-01-02T09:30 as empty, so
  // a value with a time is edited as text. The choice looks at the stored value, not the typed
  // one, and so cannot switch the field while someone types.
  return (
    <form className="grid gap-3" onSubmit={submit}>
      {valueType && (
        <TextField
          type={valueType === 'date' && !rawValue.includes('T') ? 'date' : 'text'}
          inputMode={valueType === 'number' ? 'decimal' : undefined}
          label={t(`sidebar.labelValueType.${valueType}`)}
          value={value}
          onValueChange={setValue}
        />
      )}
      <div className="flex justify-end gap-2">
        <Button variant="ghost" onClick={onRemove}>
          {t('common.remove')}
        </Button>
        {valueType && (
          <Button type="submit" variant="primary" disabled={!isValid}>
            {t('common.save')}
          </Button>
        )}
      </div>
    </form>
  );
}
