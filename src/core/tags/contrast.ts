/** Black or white, whichever reads better on the colour. */
export function textColorOn(color: string): string {
  const digits = color.replace("#", "");
  // Short forms double each digit, so "#0f8" gives 00, ff and 88; a digit or pair for opacity is
  // ignored.
  const pairs = digits.length < 6 ? [...digits.slice(0, 3)].map((digit) => digit + digit) : digits.match(/../g)!.slice(0, 3);
  const [red, green, blue] = pairs.map((pair) => {
    const share = parseInt(pair, 16) / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  // Pure red reaches 0.2126 and so gets black.
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue > 0.179 ? "#000000" : "#ffffff";
}
