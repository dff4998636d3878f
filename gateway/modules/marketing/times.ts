/** Converts a time to the stored format, which can be compared as text. */
export const toTimestampText = (value?: string): string | undefined =>
  value ? new Date(value).toISOString() : undefined;
