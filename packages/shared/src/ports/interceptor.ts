/** What was noted of the requests that an agent's child process sends to its model provider. */
export interface InterceptorPort {
  /** The last failed request, at most five minutes old. Reading forgets it. */
  getLastApiError(sessionPath?: string): LastApiError | null;
  toolMetadataStore: {
    get(toolUseId: string, sessionPath?: string): ToolMetadata | undefined;
    /** Where `get` looks when it is given no folder. */
    setSessionDir(sessionPath: string): void;
  };
}

export interface LastApiError {
  status: number;
  statusText: string;
  message: string;
  timestamp: number;
}

export interface ToolMetadata {
  intent?: string | undefined;
  displayName?: string | undefined;
  timestamp: number;
}

export const noInterceptor: InterceptorPort = {
  getLastApiError: () => null,
  toolMetadataStore: { get: () => undefined, setSessionDir: () => {} },
};
