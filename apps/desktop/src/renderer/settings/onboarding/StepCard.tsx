import { type ReactNode, useEffect, useRef } from 'react';
import { Mark } from '../../ui/icons/mark.ts';

export interface StepCardProps {
  /** Above the card; the product's mark when absent. */
  icon?: ReactNode;
  title: ReactNode;
  description?: ReactNode;
  /** Buttons below, the one that goes on last. */
  actions?: ReactNode;
  children?: ReactNode;
}

/** The one card of a set-up step. */
export function StepCard({ icon = <Mark />, title, description, actions, children }: StepCardProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => {
    // The button that led here is gone: whoever uses the keyboard goes on at this step, and hears what it is.
    if (document.activeElement === document.body) heading.current?.focus();
  }, []);
  return (
    <div className="setup-step">
      <div className="logo">{icon}</div>
      <main className="step-card">
        <header>
          <h1 ref={heading} tabIndex={-1}>
            {title}
          </h1>
          {description && <p>{description}</p>}
        </header>
        {children}
        {actions && <footer>{actions}</footer>}
      </main>
    </div>
  );
}

/** What went wrong, inside the card. */
export function StepError({ children }: { children: ReactNode }) {
  return (
    <p className="step-error" role="alert">
      {children}
    </p>
  );
}
