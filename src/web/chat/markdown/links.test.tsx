/*
 * Draws a link and a picture with the same target as a stranger's text and checks that only the
 * web address becomes a link.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { beforeAll, expect, it } from "vitest";
import { testPage } from "../../device/testing";
import { StrangersTextContext } from "./links";
import { MarkdownText } from "./text";

beforeAll(() => void testPage());

it.each([
  ["https://example.com/a", true],
  ["/etc/passwd", false],
  ["file:///etc/passwd", false],
  ["C:%5CWindows%5Ccalc.exe", false],
  ["setup.sh", false],
  ["#/chat/ses_1/at/2", false],
])("a stranger's text leads to %s: %s", (href, expected) => {
  const html = renderToStaticMarkup(
    <StrangersTextContext value={true}>
      <MarkdownText text={`[a](${href}) ![b](${href})`} labels={{ footnotes: "", backReference: "" }} />
    </StrangersTextContext>,
  );
  expect(html.includes("<a ")).toBe(expected);
  // A picture would be fetched from its server, so even the allowed target may give no img.
  expect(html).not.toMatch(/<(?:img|button)/);
});
