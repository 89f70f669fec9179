import { Component, type ReactNode } from 'react';

interface BlockBoundaryProps {
  /** What the console says before the error. */
  message: string;
  fallback: ReactNode;
  /** Another value tries again; without one, the fallback stays for the life of the block. */
  attempt?: string | undefined;
  children: ReactNode;
}

/** A block that cannot be drawn shows its source, and the answer around it stays. */
export class BlockBoundary extends Component<BlockBoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError(): { hasFailed: boolean } {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown): void {
    console.warn(this.props.message, error);
  }

  override componentDidUpdate({ attempt }: BlockBoundaryProps): void {
    if (this.state.hasFailed && attempt !== this.props.attempt) this.setState({ hasFailed: false });
  }

  override render(): ReactNode {
    return this.state.hasFailed ? this.props.fallback : this.props.children;
  }
}
