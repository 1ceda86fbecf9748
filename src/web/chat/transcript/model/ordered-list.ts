export type OrderedList<Value> = ReturnType<typeof createOrderedList<Value>>;

/** Values by their places, of which the last few change: that costs the same in a long list. */
export function createOrderedList<Value>() {
  const places: number[] = [];
  const values: Value[] = [];
  let all: readonly Value[] | null = [];

  /** Where the place is in the list, or would be. */
  function indexOf(place: number): number {
    let low = 0;
    let high = places.length;
    while (low < high) {
      const middle = (low + high) >>> 1;
      if ((places[middle] as number) < place) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  return {
    /** Null leaves the place empty. */
    set(place: number, value: Value | null): void {
      const index = indexOf(place);
      const isTaken = places[index] === place;
      if (isTaken ? values[index] === value : value === null) return;
      all = null;
      if (value === null) {
        places.splice(index, 1);
        values.splice(index, 1);
      } else if (isTaken) values[index] = value;
      else {
        places.splice(index, 0, place);
        values.splice(index, 0, value);
      }
    },
    /** The same list for as long as nothing changes. */
    all(): readonly Value[] {
      all ??= values.slice();
      return all;
    },
  };
}
