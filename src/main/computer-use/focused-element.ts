import type { NativeInterface } from "./native-interface";

export type FocusedElement =
  | { readonly role: "AXTextField" | null; readonly subrole: "AXSecureTextField" | null }
  | { readonly isPassword: boolean };

/** Whether what is typed now goes into a field for passwords. */
export const isPasswordField = (element: FocusedElement | null): boolean =>
  element !== null &&
  ("isPassword" in element
    ? element.isPassword
    : element.role === "AXTextField" && element.subrole === "AXSecureTextField");

/** Reads what has the focus; the reader gives null where the system does not say. */
export const focusedElementReader = (
  platform: NodeJS.Platform,
  native: NativeInterface,
): (() => FocusedElement | null) =>
  platform === "darwin" ? macFocusedElement(native) : windowsFocusedElement(native);

const FRAMEWORKS = "/System/Library/Frameworks";
const UTF_8 = 0x08000100;
const ANSWER_LIMIT_S = 0.25;

export function macFocusedElement(native: NativeInterface): () => FocusedElement | null {
  const accessibility = native.load(`${FRAMEWORKS}/ApplicationServices.framework/ApplicationServices`);
  const foundation = native.load(`${FRAMEWORKS}/CoreFoundation.framework/CoreFoundation`);
  const createSystemWide = accessibility.func("void *AXUIElementCreateSystemWide()");
  const setLimit = accessibility.func("int32_t AXUIElementSetMessagingTimeout(void *element, float seconds)");
  const copyAttribute = accessibility.func(
    "int32_t AXUIElementCopyAttributeValue(void *element, void *attribute, _Out_ void **value)",
  );
  const createString = foundation.func(
    "void *CFStringCreateWithCString(void *allocator, const char *text, uint32_t encoding)",
  );
  const isEqual = foundation.func("uint8_t CFEqual(void *one, void *other)");
  const release = foundation.func("void CFRelease(void *value)");

  /** Runs with a value that the system made, and gives it back. */
  function using<Result>(value: unknown, run: (value: unknown) => Result): Result | null {
    if (!value) return null;
    try {
      return run(value);
    } finally {
      release(value);
    }
  }
  const withText = <Result>(text: string, run: (value: unknown) => Result) =>
    using(createString(null, text, UTF_8), run);

  function attribute(element: unknown, name: string): unknown {
    const value: [unknown] = [null];
    return withText(name, (key) => (copyAttribute(element, key, value) === 0 ? value[0] : null));
  }
  const isCalled = <Text extends string>(element: unknown, name: string, expected: Text): Text | null =>
    using(attribute(element, name), (value) =>
      withText(expected, (text) => (isEqual(value, text) ? expected : null)),
    );

  return () =>
    using(createSystemWide(), (system) =>
      using(attribute(system, "AXFocusedUIElement"), (element) => {
        if (setLimit(element, ANSWER_LIMIT_S) !== 0) return null;
        return {
          role: isCalled(element, "AXRole", "AXTextField"),
          subrole: isCalled(element, "AXSubrole", "AXSecureTextField"),
        };
      }),
    );
}

/** The bytes of an interface's name, of which Windows keeps the first three parts in its own order. */
function interfaceId(text: string): Buffer {
  const [first = "", second = "", third = "", ...rest] = text.split("-");
  const reversed = [first, second, third].map((part) => Buffer.from(part, "hex").reverse());
  return Buffer.concat([...reversed, Buffer.from(rest.join(""), "hex")]);
}

const AUTOMATION_CLASS = interfaceId("ff48dba4-60ef-4201-aa87-54103eef594e");
const AUTOMATION = interfaceId("30cbe57d-d9d0-452a-ab13-7ac5ac4825ee");
const SLOTS = { release: 2, focusedElement: 8, isPassword: 35 };
const APARTMENT_THREADED = 2;
const IN_PROCESS = 1;
const CHANGED_MODE = -2147417850;

export function windowsFocusedElement(native: NativeInterface): () => FocusedElement | null {
  const ole = native.load("ole32.dll");
  const initialise = ole.func("int32_t __stdcall CoInitializeEx(void *reserved, uint32_t model)");
  const uninitialise = ole.func("void __stdcall CoUninitialize()");
  const create = ole.func(
    "int32_t __stdcall CoCreateInstance(const void *id, void *outer, uint32_t context, const void *wanted, _Out_ void **instance)",
  );
  const prototypes = {
    release: native.proto("uint32_t __stdcall Release(void *self)"),
    focusedElement: native.proto("int32_t __stdcall GetFocusedElement(void *self, _Out_ void **element)"),
    isPassword: native.proto("int32_t __stdcall get_CurrentIsPassword(void *self, _Out_ int32_t *value)"),
  };

  function call(self: unknown, method: keyof typeof SLOTS, ...args: readonly unknown[]): unknown {
    const table = native.decode(self, 0, "void *");
    if (!table) throw new Error("Invalid UI Automation interface");
    const entry = native.decode(table, SLOTS[method] * native.sizeof("void *"), "void *");
    if (!entry) throw new Error("Invalid UI Automation method");
    return native.call(entry, prototypes[method], self, ...args);
  }
  function using<Result>(self: unknown, run: (self: unknown) => Result): Result | null {
    if (!self) return null;
    try {
      return run(self);
    } finally {
      call(self, "release");
    }
  }

  function read(): FocusedElement | null {
    const automation: [unknown] = [null];
    if (create(AUTOMATION_CLASS, null, IN_PROCESS, AUTOMATION, automation) !== 0) return null;
    return using(automation[0], (self) => {
      const element: [unknown] = [null];
      if (call(self, "focusedElement", element) !== 0) return null;
      return using(element[0], (focused) => {
        const value = [0];
        return call(focused, "isPassword", value) === 0 ? { isPassword: value[0] !== 0 } : null;
      });
    });
  }

  return () => {
    const initialised = initialise(null, APARTMENT_THREADED);
    if (initialised !== 0 && initialised !== 1 && initialised !== CHANGED_MODE) return null;
    try {
      return read();
    } finally {
      if (initialised !== CHANGED_MODE) uninitialise();
    }
  };
}
