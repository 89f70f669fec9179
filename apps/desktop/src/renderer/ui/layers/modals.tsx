import { createContext, type ReactNode, useContext, useEffect, useEffectEvent, useState } from 'react';

interface Modal {
  id: string;
  priority: number;
  close(): void;
}

/** The open dialogs, for a request to close the window. */
export class ModalRegistry {
  #modals: Modal[] = [];

  /** Returns the function that removes the modal. */
  registerModal(id: string, close: () => void, priority = 0): () => void {
    const modal = { id, priority, close };
    this.#modals = [...this.#modals.filter((each) => each.id !== id), modal];
    return () => {
      this.#modals = this.#modals.filter((each) => each !== modal);
    };
  }

  hasOpenModals(): boolean {
    return this.#modals.length > 0;
  }

  /** Closes the one with the highest priority, among equals the newest: it lies on top. Returns whether there was one. */
  closeTopModal(): boolean {
    const [top] = this.#modals.toReversed().sort((a, b) => b.priority - a.priority);
    top?.close();
    return top !== undefined;
  }
}

const ModalContext = createContext<ModalRegistry | null>(null);

export function ModalProvider({ children }: { children: ReactNode }) {
  const [registry] = useState(() => new ModalRegistry());
  return <ModalContext value={registry}>{children}</ModalContext>;
}

export function useModalRegistry(): ModalRegistry {
  const registry = useContext(ModalContext);
  if (!registry) throw new Error('useModalRegistry must be used within a ModalProvider');
  return registry;
}

/** Registers the component as a modal while it is open. */
export function useRegisterModal(isOpen: boolean, close: () => void, priority = 0): void {
  const registry = useModalRegistry();
  const [id] = useState(() => `modal-${Math.random().toString(36).slice(2)}`);
  const onClose = useEffectEvent(close);
  useEffect(() => {
    if (isOpen) return registry.registerModal(id, () => onClose(), priority);
  }, [registry, isOpen, id, priority]);
}
