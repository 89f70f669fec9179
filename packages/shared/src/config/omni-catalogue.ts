/** A model as the multi-provider client's catalogue describes it. */
export interface CatalogueModel {
  id: string;
  name: string;
  provider: string;
  contextWindow: number;
  /** Whether the model supports thinking. */
  reasoning: boolean;
  /** The provider's endpoint. */
  baseUrl?: string;
  /** The endpoint's protocol. */
  api: string;
  cost: { input: number; output: number };
}

/** The models that ship with the multi-provider client; they change only with its version. */
export interface ModelCatalogue {
  getProviders(): string[];
  /** Throws for a provider that the client does not know. */
  getModels(provider: string): CatalogueModel[];
}
