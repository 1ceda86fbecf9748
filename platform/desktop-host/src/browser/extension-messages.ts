import type { Size } from "../../../../src/main/host";

/** What the host can ask of its extension. */
export interface ExtensionApi {
  setZoom(factor: number): Promise<void>;
  /** Whether the application's window has the focus. */
  isFocused(): Promise<boolean>;
  showNotification(id: string, title: string, message: string): Promise<void>;
  closeNotification(id: string): Promise<void>;
  /** A small window with a page that the host goes on to fill. */
  openPopUp(place: {
    left: number;
    top: number;
    width: number;
    height: number;
    url: string;
    focused: boolean;
  }): Promise<void>;
  /** Scales a PNG and writes it in another form; both are base64. */
  encodeImage(
    png: string,
    size: Size,
    type: "image/png" | "image/jpeg",
    /** From 0 to 1. */
    quality: number,
  ): Promise<string>;
}

/** What the person does to Chromium's own parts. */
export type ExtensionEvent =
  | readonly [event: "placed"]
  /** The person left the computer alone for a while, came back, or locked the screen. */
  | readonly [event: "presence", presence: "active" | "idle" | "locked"]
  | readonly [event: "zoomed", direction: "in" | "out"]
  | readonly [event: "notification-clicked" | "notification-closed", id: string];
