import type { ReactNode } from "react";
import { createPortal } from "react-dom";
import { useTopLayer } from "../ui/top-layer";

/** A notice at the top of the window, whatever dialog is open. */
export const TopNotice = ({ children }: { readonly children: ReactNode }) =>
  createPortal(children, useTopLayer("mivo-top-notice"));
