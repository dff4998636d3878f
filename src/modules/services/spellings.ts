const PLATE = /^([a-z]{3})[\s-]?(\d[a-z\d]\d{2})$/i;

/** How people write one number: a plate stands with a hyphen in one order and without it in the next. */
export function spellingsOf(number: string): string[] {
  const [, letters, rest] = PLATE.exec(number.trim()) ?? [];
  return letters ? ["", "-", " "].map((sign) => `${letters}${sign}${rest}`) : [number.trim()];
}
