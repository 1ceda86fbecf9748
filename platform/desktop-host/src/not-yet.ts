/** Stands for a part of the host that is not there: each call of a member fails and names it. */
export function notYet<Part extends object>(name: string): Part {
  return new Proxy({} as Part, {
    get: (_, member) => () => {
      throw new Error(`The desktop host does not offer ${name}.${String(member)} yet.`);
    },
  });
}
