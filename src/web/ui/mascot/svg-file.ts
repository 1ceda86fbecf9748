import type { Picture, Shape } from "./drawing";

/** The picture as an image file. Only the characters' own colours are known there, not the theme's. */
export function svgFile({ width, height, shape }: Picture): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}" fill="none" stroke-linecap="round" stroke-linejoin="round">${shapeText(shape)}</svg>`;
}

function shapeText(shape: Shape): string {
  if (!("shapes" in shape)) return `<path${attributesText(shape)}/>`;
  const { shapes, ...attributes } = shape;
  return `<g${attributesText(attributes)}>${shapes.map(shapeText).join("")}</g>`;
}

/** Where SVG and React name an attribute differently. */
const SVG_NAMES: Readonly<Record<string, string>> = {
  strokeWidth: "stroke-width",
  strokeDasharray: "stroke-dasharray",
};

const attributesText = (attributes: object) =>
  Object.entries(attributes)
    .map(([name, value]) => ` ${SVG_NAMES[name] ?? name}="${value}"`)
    .join("");
