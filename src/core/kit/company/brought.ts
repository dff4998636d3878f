/** Removes what a lookup filled in when the document changes; values changed since stay. */
export function withoutBrought<Target extends object>(record: Target, brought: Partial<Target> | undefined): Target {
  const next = { ...record };
  for (const [member, value] of Object.entries(brought ?? {})) {
    if (next[member as keyof Target] === value) next[member as keyof Target] = undefined as never;
  }
  return next;
}
