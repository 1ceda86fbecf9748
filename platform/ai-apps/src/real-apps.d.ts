interface RealAppPlace {
  readonly folder: string;
  /** The scripted model's address. */
  readonly modelUrl: string;
  readonly isSignedIn?: boolean;
}
export interface RealApp {
  environment(place: RealAppPlace): Readonly<Record<string, string>>;
  /** Messages that have the scripted model use the app's own tools. */
  run(command: string): string;
  write(path: string, text: string): string;
  use(server: string, tool: string, input: object): string;
  /** Has the model say that the plan is used up, in a way after which the app does not try again for long. */
  readonly useUp: string;
  readonly signsIn: boolean;
  /** The model that it takes by itself; null: it names none. */
  readonly model: string | null;
  /** Has a helper of the app follow this message; for apps that take helpers with any model. */
  help?(message: string): string;
}
export declare const REAL_APPS: {
  claude: {
    environment: ({ folder, modelUrl, isSignedIn }: RealAppPlace) => {
      ANTHROPIC_BASE_URL: string;
      CLAUDE_CODE_OAUTH_TOKEN?: string | undefined;
      CLAUDE_CONFIG_DIR: string;
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: string;
      ENABLE_TOOL_SEARCH: string;
    };
    run: (command: string) => string;
    write: (file_path: string, content: string) => string;
    use: (server: string, tool: string, input: object) => string;
    useUp: string;
    signsIn: true;
    model: string;
    help: (prompt: string) => string;
  };
  codex: {
    environment({ folder, modelUrl, isSignedIn }: RealAppPlace): {
      CODEX_HOME: string;
    };
    run: (cmd: string) => string;
    write: (path: string, text: string) => string;
    use: (server: string, tool: string, input: object) => string;
    useUp: string;
    signsIn: true;
    model: string;
  };
  copilot: {
    environment: ({ folder, modelUrl, isSignedIn }: RealAppPlace) => {
      COPILOT_PROVIDER_BASE_URL?: string | undefined;
      COPILOT_MODEL?: string | undefined;
      COPILOT_OFFLINE?: string | undefined;
      COPILOT_HOME: string;
    };
    run: (command: string) => string;
    write: (path: string, file_text: string) => string;
    use: (server: string, tool: string, input: object) => string;
    useUp: string;
    signsIn: true;
    model: null;
  };
  opencode: {
    environment: ({ folder, modelUrl }: RealAppPlace) => Readonly<Record<string, string>>;
    run: (command: string) => string;
    write: (filePath: string, content: string) => string;
    use: (server: string, tool: string, input: object) => string;
    useUp: string;
    signsIn: false;
    model: string;
    help: (prompt: string) => string;
  };
};
export type RealAppId = keyof typeof REAL_APPS;
