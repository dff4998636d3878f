/** The barcode of a boleto (interleaved 2 of 5): of two digits, one is in the bars and one in the gaps. */
const widths = ["00110", "10001", "01001", "11000", "00101", "10100", "01100", "00011", "10010", "01010"];

export function drawInterleaved(digits: string, height = 50): string {
  let path = "";
  let x = 10;
  const draw = (bar: number, gap: number) => {
    path += `M${x} 0h${bar}v${height}h-${bar}z`;
    x += bar + gap;
  };
  const size = (mark: string) => (mark === "1" ? 3 : 1);
  draw(1, 1);
  draw(1, 1);
  for (let index = 0; index < digits.length; index += 2) {
    const [bars, gaps] = [widths[Number(digits[index])], widths[Number(digits[index + 1])]];
    for (let place = 0; place < 5; place++) draw(size(bars[place]), size(gaps[place]));
  }
  draw(3, 1);
  draw(1, 0);
  const width = x + 10;
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" preserveAspectRatio="none"><path d="${path}" fill="#000" shape-rendering="crispEdges"/></svg>`;
}
