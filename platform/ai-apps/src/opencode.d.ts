/** The environment in which OpenCode keeps everything in a folder and knows one model: the one at an address. */
export declare function openCodeEnvironment(
  folder: string,
  modelUrl: string,
): Readonly<Record<string, string>>;
