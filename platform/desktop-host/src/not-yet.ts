/** Stands for a part of the host that is not there: each use of it fails and names the member. */
export function notYet<Part extends object>(name: string): Part {
  return new Proxy({} as Part, {
    get: (_, member) => () => {
      throw new Error(`The desktop host does not offer ${name}.${String(member)} yet.`);
    },
  });
}
