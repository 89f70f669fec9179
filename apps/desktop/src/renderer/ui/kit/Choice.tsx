/*
 * Controls for switching something on or choosing one of several options, built on Radix and
 * styled by class names. Those that choose share one shape of props: the owner holds `value`, and
 * a choice goes back to it through `chooseFrom`, which turns the library's text into a typed
 * option value. Nothing changes on screen until the owner passes the new value down. Only `Select`
 * has state of its own, for whether its list is open.
 */
import { cx } from 'class-variance-authority';
import { Check, ChevronsUpDown } from 'lucide-react';
import {
  Checkbox as RadixCheckbox,
  RadioGroup as RadixRadioGroup,
  Select as RadixSelect,
  Switch as RadixSwitch,
  Tabs as RadixTabs,
} from 'radix-ui';
import type { ComponentProps, ReactNode } from 'react';
import { useRadixLayer } from '../layers/use-layer.ts';
import { useOpenState } from './open-state.ts';

/** Name it with a `<label htmlFor>` or an `aria-label`. */
export function Checkbox(props: ComponentProps<typeof RadixCheckbox.Root>) {
  // `className` comes after the spread, so the caller's class is added to `check` and doesn't
  // replace it.
  return (
    <RadixCheckbox.Root {...props} className={cx('check', props.className)}>
      <RadixCheckbox.Indicator>
        <Check />
      </RadixCheckbox.Indicator>
    </RadixCheckbox.Root>
  );
}

/** Acts at once. Name it with a `<label htmlFor>` or an `aria-label`. */
export function Switch(props: ComponentProps<typeof RadixSwitch.Root>) {
  return <RadixSwitch.Root {...props} className={cx('switch', props.className)} />;
}

/**
 * `value` serves as the React key too, so it must be unique within one list of options.
 */
export interface Option<Value extends string = string> {
  value: Value;
  label: ReactNode;
  icon?: ReactNode;
  description?: ReactNode;
  disabled?: boolean | undefined;
}

/**
 * `value` is undefined while nothing is chosen. Each control then hands the library an explicit
 * empty choice, because undefined would make Radix keep a choice of its own.
 */
interface ChoiceProps<Value extends string> {
  value: Value | undefined;
  onValueChange: (value: Value) => void;
  options: readonly Option<Value>[];
  disabled?: boolean | undefined;
  className?: string | undefined;
  'aria-label'?: string | undefined;
}

/** The component library knows values only as text. */
function chooseFrom<Value extends string>(options: readonly Option<Value>[], onValueChange: (value: Value) => void) {
  return (chosen: string) => {
    // The lookup gives back the `Value` type without a cast. Text that matches no option is
    // dropped, so the owner hears only of values it offered.
    const option = options.find(({ value }) => value === chosen);
    if (option) onValueChange(option.value);
  };
}

/** One of a few, all of them in view. Reports a click on the chosen one too. */
export function Segmented<Value extends string>({ value, onValueChange, options, ...props }: ChoiceProps<Value>) {
  // The radio group reports changes only, so `onClick` covers the option that is already chosen.
  // With `a` chosen, a click on `a` reports through `onClick`, and a click on `b` through the
  // group; neither reports twice, since `onClick` compares with the value of the current render.
  return (
    <RadixRadioGroup.Root
      {...props}
      className={cx('segmented', props.className)}
      value={value ?? null}
      onValueChange={chooseFrom(options, onValueChange)}
    >
      {options.map((option) => (
        <RadixRadioGroup.Item
          key={option.value}
          value={option.value}
          disabled={option.disabled}
          className="inline-flex min-w-0 items-center gap-1.5"
          onClick={() => option.value === value && onValueChange(option.value)}
        >
          {option.icon}
          <span className="truncate">{option.label}</span>
        </RadixRadioGroup.Item>
      ))}
    </RadixRadioGroup.Root>
  );
}

/** One of a few, one below the other, each with room for a description. */
export function RadioList<Value extends string>({ value, onValueChange, options, ...props }: ChoiceProps<Value>) {
  // Each label wraps its radio button, so a click on the text or the description chooses the
  // option as well.
  return (
    <RadixRadioGroup.Root
      {...props}
      className={cx('grid gap-2', props.className)}
      value={value ?? null}
      onValueChange={chooseFrom(options, onValueChange)}
    >
      {options.map((option) => (
        // biome-ignore lint/a11y/noLabelWithoutControl: the radio button is inside
        <label key={option.value} className="flex gap-2">
          <RadixRadioGroup.Item className="check mt-0.5" value={option.value} disabled={option.disabled} />
          <span>
            {option.label}
            {option.description && <small className="block type-small text-tertiary">{option.description}</small>}
          </span>
        </label>
      ))}
    </RadixRadioGroup.Root>
  );
}

/**
 * `menuWidth` can widen the list but not make it narrower than the button or 8rem: with a button
 * of 240 pixels, 300 gives 300 and 150 gives 240.
 */
export interface SelectProps<Value extends string> extends ChoiceProps<Value> {
  placeholder?: ReactNode;
  /** Of the list, in pixels; at least that of the button. */
  menuWidth?: number | undefined;
  /** Called for the option under the pointer or the arrow keys, before any is chosen. */
  onHover?: ((value: Value) => void) | undefined;
}

/** One of several, in a list that opens. For long lists take a `Picker`, which has a search field. */
export function Select<Value extends string>(props: SelectProps<Value>) {
  // The props are picked one by one because they go to different parts: `disabled` to the root,
  // `className` and the `aria-label` to the button, `menuWidth` to the list.
  const { value, onValueChange, options, placeholder, menuWidth, onHover, disabled, className } = props;
  const [isOpen, setOpen] = useOpenState();
  // The hook learns whether the list is open and how to close it, and returns the Escape handler
  // that the content below needs.
  const onEscapeKeyDown = useRadixLayer(isOpen, () => setOpen(false));
  // Undefined when nothing is chosen or the value is no longer among the options. The button then
  // has no icon and its text takes the quieter colour.
  const chosen = options.find((option) => option.value === value);
  // Radix moves the focus to an option under the pointer as well as with the arrow keys, so
  // `onFocus` alone serves `onHover` for both. Opening the list focuses an option too, so
  // `onHover` can come before the user has moved. `ItemText` holds just the label; the description
  // stays outside it and isn't part of the option's text.
  return (
    <RadixSelect.Root
      open={isOpen}
      onOpenChange={setOpen}
      value={value ?? ''}
      disabled={disabled ?? false}
      onValueChange={chooseFrom(options, onValueChange)}
    >
      <RadixSelect.Trigger className={cx('select', className)} aria-label={props['aria-label']}>
        {chosen?.icon}
        <span className={cx('truncate', !chosen && 'text-tertiary')}>
          <RadixSelect.Value placeholder={placeholder}>{chosen?.label}</RadixSelect.Value>
        </span>
        <ChevronsUpDown />
      </RadixSelect.Trigger>
      <RadixSelect.Portal>
        <RadixSelect.Content
          data-slot="select-content"
          className="menu min-w-[max(8rem,var(--radix-select-trigger-width))]"
          style={{ width: menuWidth }}
          position="popper"
          align="end"
          sideOffset={4}
          collisionPadding={8}
          onEscapeKeyDown={onEscapeKeyDown}
        >
          <RadixSelect.Viewport className="menu-list">
            {options.map((option) => (
              <RadixSelect.Item
                key={option.value}
                value={option.value}
                disabled={option.disabled ?? false}
                data-slot="select-item"
                className="menu-item"
                onFocus={() => onHover?.(option.value)}
              >
                {option.icon}
                <span className="menu-item-text">
                  <RadixSelect.ItemText>{option.label}</RadixSelect.ItemText>
                  {option.description && <small>{option.description}</small>}
                </span>
                <RadixSelect.ItemIndicator>
                  <Check />
                </RadixSelect.ItemIndicator>
              </RadixSelect.Item>
            ))}
          </RadixSelect.Viewport>
        </RadixSelect.Content>
      </RadixSelect.Portal>
    </RadixSelect.Root>
  );
}

/**
 * The owner chooses `children` to suit `value`; the options carry only the labels of the tabs.
 */
export interface TabsProps<Value extends string> extends ChoiceProps<Value> {
  /** What the chosen tab shows. */
  children: ReactNode;
}

/**
 * `className` goes to the root around both tabs and panel, the `aria-label` to the row of tabs.
 */
export function Tabs<Value extends string>({ value, onValueChange, options, children, ...props }: TabsProps<Value>) {
  // There is one panel, and it takes the current value as its own, so it is the active one
  // whichever tab is chosen. A change of tab swaps its children.
  return (
    <RadixTabs.Root className={props.className} value={value ?? ''} onValueChange={chooseFrom(options, onValueChange)}>
      <RadixTabs.List className="tabs" aria-label={props['aria-label']}>
        {options.map((option) => (
          <RadixTabs.Trigger key={option.value} value={option.value} disabled={option.disabled}>
            {option.label}
          </RadixTabs.Trigger>
        ))}
      </RadixTabs.List>
      <RadixTabs.Content value={value ?? ''}>{children}</RadixTabs.Content>
    </RadixTabs.Root>
  );
}
