// A set of ids that only grows. Whoever opens a log puts tens of thousands of ids into one, and a
// built-in Set takes about twice as long for that.

export interface IdSet {
  /** Adds an id. The answer is false when it is already there. */
  readonly add: (id: string) => boolean;
  /** Makes room for so many further ids at once. */
  readonly reserve: (further: number) => void;
}

// Random for each process, so that nobody can prepare ids whose hashes all collide.
const seed = Math.floor(Math.random() * 2 ** 32);

function hashOf(id: string): number {
  let hash = seed;
  for (let index = 0; index < id.length; index += 1) {
    hash = Math.imul(hash ^ id.charCodeAt(index), 0x01000193);
  }
  return hash ^ (hash >>> 15);
}

export function makeIdSet(): IdSet {
  const ids: string[] = [];
  let size = 0;
  /**
   * The slots of the hash table. Each holds the index of its id plus one, or 0 while it is free.
   */
  let places = new Uint32Array(0);

  /** The slot that holds an id, or the free slot where it would go. */
  function placeOf(id: string): number {
    const mask = places.length - 1;
    let place = hashOf(id) & mask;
    for (;;) {
      const taken = places[place];
      if (!taken || ids[taken - 1] === id) return place;
      place = (place + 1) & mask;
    }
  }

  function reserve(further: number): void {
    const wanted = 2 * (size + further);
    if (wanted <= places.length) return;
    places = new Uint32Array(2 ** Math.ceil(Math.log2(Math.max(wanted, 64))));
    ids.length = places.length / 2;
    for (let index = 0; index < size; index += 1) places[placeOf(ids[index] ?? '')] = index + 1;
  }

  return {
    add(id) {
      reserve(1);
      const place = placeOf(id);
      if (places[place]) return false;
      ids[size] = id;
      size += 1;
      places[place] = size;
      return true;
    },
    reserve,
  };
}
