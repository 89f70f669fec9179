/** Something that lies above the page and that Escape closes. */
export interface Layer {
  id: string;
  /** What it is, such as "modal". */
  type: string;
  /** Higher ones close first; among equals the newest does. 0 when absent. */
  priority?: number | undefined;
  /** A closed layer stays registered and does not count. */
  isOpen?: boolean | undefined;
  close(): void;
  /** Whether there is a step back inside the layer. */
  canBack?(): boolean;
  /** Steps back; false when there was nowhere to go, and the layer closes. */
  back?(): boolean;
}

/** Decides what Escape and a request to close the window close first. */
export class LayerStack {
  readonly #layers = new Map<string, Layer & { order: number }>();
  #lastOrder = 0;

  /** Returns the function that removes the layer. One with the same id is replaced, and counts as new. */
  register(layer: Layer): () => void {
    this.#lastOrder += 1;
    const entry = { ...layer, order: this.#lastOrder };
    this.#layers.set(layer.id, entry);
    return () => {
      if (this.#layers.get(layer.id) === entry) this.#layers.delete(layer.id);
    };
  }

  hasOpenLayers(): boolean {
    return this.getTopLayer() !== undefined;
  }

  getTopLayer(): Layer | undefined {
    return [...this.#layers.values()]
      .filter((layer) => layer.isOpen !== false)
      .sort((a, b) => (b.priority ?? 0) - (a.priority ?? 0) || b.order - a.order)[0];
  }

  /** Returns whether there was one. */
  closeTop(): boolean {
    const top = this.getTopLayer();
    top?.close();
    return top !== undefined;
  }

  /** Steps back in the top layer, or closes it. Returns whether there was one. */
  handleEscape(): boolean {
    const top = this.getTopLayer();
    if (!top) return false;
    if (!(top.canBack?.() && top.back?.())) top.close();
    return true;
  }
}
