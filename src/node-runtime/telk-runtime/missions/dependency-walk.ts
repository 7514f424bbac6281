type DependencyFault = 'cycle' | 'missing';

/** The first fault that a depth-first walk from each step in turn meets, or null for a sound graph. */
export function findDependencyFault(
  dependenciesById: ReadonlyMap<string, readonly string[]>,
): DependencyFault | null {
  const visits = new Map<string, 'on-path' | 'sound'>();

  function walk(ids: Iterable<string>): DependencyFault | null {
    for (const id of ids) {
      if (visits.get(id) === 'sound') continue;
      if (visits.has(id)) return 'cycle';
      const dependencies = dependenciesById.get(id);
      if (!dependencies) return 'missing';
      visits.set(id, 'on-path');
      const fault = walk(dependencies);
      if (fault) return fault;
      visits.set(id, 'sound');
    }
    return null;
  }

  return walk(dependenciesById.keys());
}
