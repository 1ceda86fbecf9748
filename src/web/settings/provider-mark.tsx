/*
 * Draws the small logo of a sign-in provider and holds the providers' display names. Both tables
 * are keyed by the provider type taken from the profile, so a provider added there fails type
 * checking until it has a name and a mark here.
 */
import type { Profile } from "@mivo/shared/account/contract";

/**
 * A profile may come without a provider. NonNullable removes that case, so callers must check for
 * it before they look up a name or draw a mark.
 */
type SignInProvider = NonNullable<Profile["provider"]>;

export const SIGN_IN_PROVIDER_NAMES: Readonly<Record<SignInProvider, string>> = {
  google: "Google",
  github: "GitHub",
  microsoft: "Microsoft",
};

interface MarkPart {
  /**
   * Path data in units of the 24 × 24 grid. "M13 1h10v10H13z", for example, starts at 13,1 and
   * draws a square of 10 by 10, which leaves a gap of 2 to the square that ends at 11. It also
   * serves as the React key, so no two parts of one mark may share the same path.
   */
  readonly d: string;
  /** Without one the part takes the colour of the text around it. */
  readonly fill?: string;
}

/** The providers' own marks on a grid of 24 × 24, in their own colours. */
const MARKS: Readonly<Record<SignInProvider, readonly MarkPart[]>> = {
  google: [
    {
      fill: "#4285F4",
      d: "M22.56 12.25c0-.78-.07-1.53-.2-2.25H12v4.26h5.92c-.26 1.37-1.04 2.53-2.21 3.31v2.77h3.57c2.08-1.92 3.28-4.74 3.28-8.09z",
    },
    {
      fill: "#34A853",
      d: "M12 23c2.97 0 5.46-.98 7.28-2.66l-3.57-2.77c-.98.66-2.23 1.06-3.71 1.06-2.86 0-5.29-1.93-6.16-4.53H2.18v2.84C3.99 20.53 7.7 23 12 23z",
    },
    {
      fill: "#FBBC05",
      d: "M5.84 14.09c-.22-.66-.35-1.36-.35-2.09s.13-1.43.35-2.09V7.07H2.18C1.43 8.55 1 10.22 1 12s.43 3.45 1.18 4.93l3.66-2.84z",
    },
    {
      fill: "#EA4335",
      d: "M12 5.38c1.62 0 3.06.56 4.21 1.64l3.15-3.15C17.45 2.09 14.97 1 12 1 7.7 1 3.99 3.47 2.18 7.07l3.66 2.84c.87-2.6 3.3-4.53 6.16-4.53z",
    },
  ],
  github: [
    {
      d: "M12 .297c-6.63 0-12 5.373-12 12 0 5.303 3.438 9.8 8.205 11.385.6.113.82-.258.82-.577 0-.285-.01-1.04-.015-2.04-3.338.724-4.042-1.61-4.042-1.61C4.422 18.07 3.633 17.7 3.633 17.7c-1.087-.744.084-.729.084-.729 1.205.084 1.838 1.236 1.838 1.236 1.07 1.835 2.809 1.305 3.495.998.108-.776.417-1.305.76-1.605-2.665-.3-5.466-1.332-5.466-5.93 0-1.31.465-2.38 1.235-3.22-.135-.303-.54-1.523.105-3.176 0 0 1.005-.322 3.3 1.23.96-.267 1.98-.399 3-.405 1.02.006 2.04.138 3 .405 2.28-1.552 3.285-1.23 3.285-1.23.645 1.653.24 2.873.12 3.176.765.84 1.23 1.91 1.23 3.22 0 4.61-2.805 5.625-5.475 5.92.42.36.81 1.096.81 2.22 0 1.606-.015 2.896-.015 3.286 0 .315.21.69.825.57C20.565 22.092 24 17.592 24 12.297c0-6.627-5.373-12-12-12",
    },
  ],
  microsoft: [
    { fill: "#F25022", d: "M1 1h10v10H1z" },
    { fill: "#7FBA00", d: "M13 1h10v10H13z" },
    { fill: "#00A4EF", d: "M1 13h10v10H1z" },
    { fill: "#FFB900", d: "M13 13h10v10H13z" },
  ],
};

/**
 * The mark is hidden from assistive technology, so the provider's name has to be given in text
 * beside it. The grid is scaled down to 14 pixels.
 */
export function SignInProviderMark({ provider }: { readonly provider: SignInProvider }) {
  return (
    <svg aria-hidden="true" viewBox="0 0 24 24" width={14} height={14} className="shrink-0">
      {MARKS[provider].map(({ d, fill = "currentColor" }) => (
        <path key={d} d={d} fill={fill} />
      ))}
    </svg>
  );
}
