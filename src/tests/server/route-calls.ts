// Makes a path and methods with which any row of the route table can be called.

import { randomUUID } from 'node:crypto';
import type { Method, Route } from '../../node-runtime/http/route.js';

export const methodsOf = ({ methods }: Route): readonly Method[] =>
  methods === 'any' ? ['GET', 'POST'] : methods;

export const pathOf = ({ path }: Route, organizationId: string, segment: string): string =>
  path.replace(/\{(\w+)(?::(\w+))?\}/g, (_, name: string, form?: string) => {
    if (form === 'text' || form === 'rest') return segment;
    if (form === 'digest') return '0'.repeat(64);
    return name === 'organizationId' ? organizationId : randomUUID();
  });
