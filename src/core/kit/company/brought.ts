/** What a look-up brought belongs to its document: under another one it goes, but for what somebody has changed. */
export function withoutBrought<Target extends object>(record: Target, brought: Partial<Target> | undefined): Target {
  const next = { ...record };
  for (const [member, value] of Object.entries(brought ?? {})) {
    if (next[member as keyof Target] === value) next[member as keyof Target] = undefined as never;
  }
  return next;
}
