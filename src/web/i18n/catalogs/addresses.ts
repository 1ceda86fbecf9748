// Set when the page is built, so that a deployment's own addresses stand inside the texts in every language.
export const CONTACT_EMAIL: string = import.meta.env.VITE_MIVO_CONTACT_EMAIL ?? "privacy@mivo.example";
export const WEB_ADDRESS: string = import.meta.env.VITE_MIVO_WEB_ADDRESS ?? "web.mivo.example";
