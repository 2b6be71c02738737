import { Component, type ReactNode } from 'react';
import { PartError } from './PartError.tsx';
import styles from './PartState.module.css';

interface LazyScreenErrorBoundaryProps {
  /** A short noun: what could not be opened. */
  label: string;
  onRetry: () => void;
  /** Calls back once what the children draw has changed, until the function that it gives is called. */
  watchContent?: (callback: () => void) => () => void;
  children: ReactNode;
}

/** Keeps the frame usable when one part of the page fails to load or to draw. */
export class LazyScreenErrorBoundary extends Component<LazyScreenErrorBoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };
  #stopWatching = (): void => undefined;

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  /** What can't be drawn now may be corrected. */
  override componentDidCatch() {
    this.#stopWatching();
    const stop = this.props.watchContent?.(() => {
      this.#stopWatching();
      this.setState({ hasFailed: false });
    });
    if (stop) this.#stopWatching = stop;
  }

  override componentWillUnmount() {
    this.#stopWatching();
  }

  override render() {
    const { label, onRetry, children } = this.props;
    if (!this.state.hasFailed) return children;
    return (
      <div className={styles.screen}>
        <PartError text={`暂时无法打开${label}，请重试。`} retryLabel="重试加载" onRetry={onRetry} />
      </div>
    );
  }
}
