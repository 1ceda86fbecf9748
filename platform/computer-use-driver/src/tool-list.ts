import { z } from "zod";

const number = z.number();
const box = { x: number, y: number, width: number.positive(), height: number.positive() };
const window_id = z.int();
/** An element by its number in the last `get_window_state`, or a place on the screen. */
const target = { element: z.int().min(1).optional(), x: number.optional(), y: number.optional() };

const tool = <Shape extends z.ZodRawShape>(description: string, shape: Shape) => ({
  description,
  input: z.object(shape),
});

export const TOOL_LIST = {
  click: tool("Clicks an element of the last get_window_state, or a place on the screen.", target),
  double_click: tool("Clicks twice.", target),
  right_click: tool("Clicks with the right button.", target),
  drag: tool("Drags from one place on the screen to another.", {
    from_x: number,
    from_y: number,
    to_x: number,
    to_y: number,
  }),
  scroll: tool("Turns the wheel at a place: a positive dy goes down.", {
    x: number,
    y: number,
    dx: z.int().min(-100).max(100).default(0),
    dy: z.int().min(-100).max(100).default(0),
  }),
  move_cursor: tool("Moves the pointer.", { x: number, y: number }),
  type_text: tool("Types into the field that has the focus.", {
    text: z.string().min(1),
    scope: z.string().optional(),
  }),
  press_key: tool('Presses one key, such as "Return".', { key: z.string().min(1) }),
  hotkey: tool('Presses keys together, such as "ctrl" and "s".', {
    keys: z.array(z.string().min(1)).min(1).max(5),
  }),
  take_screenshot: tool("A picture of the screen, or of one window.", { window_id: window_id.optional() }),
  zoom: tool("A part of the screen, twice as large.", box),
  get_window_state: tool("What a window holds, with numbers to click on, and its picture.", { window_id }),
  get_desktop_state: tool("The screen, its windows and the pointer.", {}),
  get_browser_state: tool("The address, title and tabs of a browser's window.", { window_id }),
  get_cursor_position: tool("Where the pointer is.", {}),
  get_screen_size: tool("The size of the screen.", {}),
  list_apps: tool("The programs that have windows.", {}),
  list_windows: tool("The windows, the front one first.", {}),
  set_window_frame: tool("Moves and resizes a window.", { window_id, ...box }),
  invoke_menu: tool('Chooses from a window\'s menu bar, such as "File" and "Save".', {
    window_id,
    path: z.array(z.string().min(1)).min(1),
  }),
  clipboard_read: tool("The text on the clipboard.", {}),
  clipboard_write: tool("Puts a text on the clipboard.", { text: z.string() }),
  parse_visual_regions: tool(
    "Finds the words on the screen, where a window does not tell what it holds.",
    {},
  ),
  verify_state: tool("Whether a text shows in a window.", { window_id, text: z.string().min(1) }),
  get_agent_cursor_state: tool("The arrow that shows the person where you act.", {}),
  set_agent_cursor_enabled: tool("Shows or hides that arrow.", { enabled: z.boolean() }),
  set_agent_cursor_motion: tool("Whether the arrow glides.", { glide: z.boolean() }),
  set_agent_cursor_theme: tool("The colour of the arrow, as #rrggbb.", {
    colour: z.string().regex(/^#[0-9a-f]{6}$/i),
  }),
  start_session: tool("Begins a session.", {}),
  end_session: tool("Ends the session.", {}),
  get_session: tool("The session.", {}),
  get_session_state: tool("The session's state.", {}),
  list_sessions: tool("All sessions.", {}),
  escalate_session: tool("Asks for the whole desktop, which a session has from its start.", {}),
};

export type ToolName = keyof typeof TOOL_LIST;
export type ToolInput<Name extends ToolName> = z.output<(typeof TOOL_LIST)[Name]["input"]>;

export const describeTools = () =>
  Object.entries(TOOL_LIST).map(([name, { description, input }]) => ({
    name,
    description,
    inputSchema: z.toJSONSchema(input, { io: "input" }),
  }));
