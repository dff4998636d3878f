/** Writes for ESC/POS receipt printers. The one place where the system does. */

const INITIALISE = [0x1b, 0x40];
const CENTRE = [0x1b, 0x61, 1];
const LEFT = [0x1b, 0x61, 0];
const BOLD_ON = [0x1b, 0x45, 1];
const BOLD_OFF = [0x1b, 0x45, 0];
const CLOSE = [0x1d, 0x56, 1];
const LF = 0x0a;

const twins: Record<string, string> = {
  "×": "x",
  "–": "-",
  "—": "-",
  "“": '"',
  "”": '"',
  "‘": "'",
  "’": "'",
  º: "o",
  ª: "a",
  "•": "*",
  "…": "...",
  "€": "EUR",
};

/**
 * One printable byte for each character, whatever code page the printer has. Control characters are dropped: in a name
 * they could open the drawer.
 */
export const plain = (text: unknown): string =>
  String(text ?? "")
    .replace(/[×–—“”‘’ºª•…€]/g, (sign) => twins[sign]!)
    .normalize("NFD")
    .replace(/\p{M}/gu, "")
    .replace(/[\t\n\r\u00a0\u202f]/g, " ")
    .replace(/\p{Cc}/gu, "")
    .replace(/[^\x20-\x7e]/g, "?");

/** Lines of at most so many characters, broken between words where there are any. */
function breakLines(text: string, width: number): string[] {
  const lines: string[] = [];
  let rest = text.trim();
  while (rest.length > width) {
    const space = rest.lastIndexOf(" ", width);
    const end = space > 0 ? space : width;
    lines.push(rest.slice(0, end).trimEnd());
    rest = rest.slice(end).trimStart();
  }
  return [...lines, rest];
}

export class CupomEscPos {
  readonly colunas: number;
  readonly bytes: number[] = [...INITIALISE];

  constructor(colunas = 48) {
    this.colunas = colunas;
  }

  comando(bytes: readonly number[]): this {
    for (const byte of bytes) this.bytes.push(byte);
    return this;
  }

  private write(text: string): this {
    return this.comando([...plain(text)].map((character) => character.charCodeAt(0)));
  }

  texto(text: string): this {
    return this.write(text).comando([LF]);
  }

  paragrafo(text: string): this {
    for (const line of breakLines(plain(text), this.colunas)) this.texto(line);
    return this;
  }

  centro(text: string, bold = false): this {
    this.comando(CENTRE);
    if (bold) this.comando(BOLD_ON);
    this.paragrafo(text);
    if (bold) this.comando(BOLD_OFF);
    return this.comando(LEFT);
  }

  /** One line with a text at either edge; the right one is never cut. */
  colunado(left: string, right: string, bold = false): this {
    const end = plain(right);
    const start = plain(left).slice(0, Math.max(this.colunas - end.length - 1, 0));
    if (bold) this.comando(BOLD_ON);
    this.texto(start + " ".repeat(Math.max(this.colunas - start.length - end.length, 1)) + end);
    return bold ? this.comando(BOLD_OFF) : this;
  }

  separador(): this {
    return this.texto("-".repeat(this.colunas));
  }

  qrcode(data: string): this {
    const content = plain(data);
    const length = content.length + 3;
    return this.comando(CENTRE)
      .comando([0x1d, 0x28, 0x6b, 4, 0, 0x31, 0x41, 0x32, 0])
      .comando([0x1d, 0x28, 0x6b, 3, 0, 0x31, 0x43, this.colunas > 32 ? 5 : 4])
      .comando([0x1d, 0x28, 0x6b, 3, 0, 0x31, 0x45, 0x31])
      .comando([0x1d, 0x28, 0x6b, length & 0xff, length >> 8, 0x31, 0x50, 0x30])
      .write(content)
      .comando([0x1d, 0x28, 0x6b, 3, 0, 0x31, 0x51, 0x30])
      .comando([LF])
      .comando(LEFT);
  }

  fim(): Uint8Array {
    return new Uint8Array(this.comando([LF, LF, LF]).comando(CLOSE).bytes);
  }
}
