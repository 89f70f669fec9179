import type { ReactNode } from 'react';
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
  return (
    <div className="setup-step">
      <div className="logo">{icon}</div>
      <main className="step-card">
        <header>
          <h1>{title}</h1>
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
