/** A moment as records keep it, so that it can be compared as text. */
export const toTimestampText = (value?: string): string | undefined =>
  value ? new Date(value).toISOString() : undefined;
