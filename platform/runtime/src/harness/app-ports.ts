/** Where AI apps listen that run now. Whoever reaches them there has the app do things that nobody is asked about. */
export const appPorts = new Set<number>();
