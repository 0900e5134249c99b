import { Component, type ReactNode } from 'react';

interface Props {
  text: string;
  children: ReactNode;
}

interface State {
  /** The text that could not be drawn; a longer one is tried again. */
  failed: string | null;
}

/** What can't be drawn shows as the text that it is: the rest of the window stays. */
export class OrPlain extends Component<Props, State> {
  override state: State = { failed: null };

  static getDerivedStateFromError(): Partial<State> {
    return { failed: '' };
  }

  static getDerivedStateFromProps({ text }: Props, { failed }: State): State {
    return { failed: failed === null ? null : failed === '' || failed === text ? text : null };
  }

  override render(): ReactNode {
    const { text, children } = this.props;
    return this.state.failed === null ? (
      children
    ) : (
      <div className="av-prose" dir="auto" style={{ whiteSpace: 'pre-wrap' }}>
        {text}
      </div>
    );
  }
}
