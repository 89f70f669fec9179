/*
 * Hands a choice on to the kit's Segmented and turns size into a class: 'sm' adds segmented-small,
 * while 'md' and no size at all give the same result.
 */
import { cx } from 'class-variance-authority';
import { type Option, Segmented } from '../../ui/kit/Choice.tsx';

export interface SettingsSegmentedControlProps<Value extends string> {
  value: Value | undefined;
  /** Also called for the chosen option. */
  onValueChange: (value: Value) => void;
  options: readonly Pick<Option<Value>, 'value' | 'label' | 'icon'>[];
  size?: 'sm' | 'md' | undefined;
  className?: string | undefined;
  'aria-label'?: string | undefined;
}

export function SettingsSegmentedControl<Value extends string>(props: SettingsSegmentedControlProps<Value>) {
  const { size, className, ...choice } = props;
  return <Segmented {...choice} className={cx(size === 'sm' && 'segmented-small', className)} />;
}
