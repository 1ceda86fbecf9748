import { Component, type ComponentProps } from "react";

export interface Selection {
  readonly start: number;
  readonly end: number;
}

interface Place extends Selection {
  readonly text: string;
}

/** Where the person goes on in a text that was changed around them: at the same words. */
export function selectionIn(text: string, { text: before, start, end }: Place): Selection {
  const behind = before.slice(end);
  const isAddedTo = behind !== "" && text.startsWith(before);
  const isChangedBehind = isAddedTo || !text.endsWith(behind);
  const isInFrontSame = text.startsWith(before.slice(0, end));
  const place = !isChangedBehind ? text.length - behind.length : isInFrontSame ? end : text.length;
  const isSelectedSame = text.slice(0, place).endsWith(before.slice(start, end));
  return { start: isSelectedSame ? place - (end - start) : place, end: place };
}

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

  override getSnapshotBeforeUpdate(): Place | null {
    if (!this.field || this.field.value === this.props.value) return null;
    const { value: text, selectionStart: start, selectionEnd: end } = this.field;
    return { text, start, end };
  }

  override componentDidUpdate(_props: TextFieldProps, _state: unknown, place: Place | null) {
    if (!place) return;
    const { start, end } = selectionIn(this.props.value, place);
    this.field?.setSelectionRange(start, end);
  }

  override render() {
    const { onField: _, ...props } = this.props;
    return <textarea ref={this.hold} {...props} />;
  }
}
