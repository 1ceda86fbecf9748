import { Component, type ComponentProps } from "react";
import { selectionIn, selectionOf, type TextSelection } from "../../ui/selection";

interface TextFieldProps extends Omit<ComponentProps<"textarea">, "ref" | "value"> {
  readonly value: string;
  readonly onField: (field: HTMLTextAreaElement | null) => void;
}

/**
 * A text area in which the person stays where they write, whoever else changes its text. The browser would put them at its
 * end.
 */
export class TextField extends Component<TextFieldProps> {
  private field: HTMLTextAreaElement | null = null;
  private readonly hold = (field: HTMLTextAreaElement | null) => {
    this.field = field;
    this.props.onField(field);
  };

  override getSnapshotBeforeUpdate(): TextSelection | null {
    if (!this.field || this.field !== document.activeElement || this.field.value === this.props.value)
      return null;
    return selectionOf(this.field);
  }

  override componentDidUpdate(_props: TextFieldProps, _state: unknown, place: TextSelection | null) {
    if (!place) return;
    const { start, end } = selectionIn(this.props.value, place);
    this.field?.setSelectionRange(start, end);
  }

  override render() {
    const { onField: _, ...props } = this.props;
    return <textarea ref={this.hold} {...props} />;
  }
}
