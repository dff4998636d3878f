/** Who is there, and who types. */

export interface PresenceRecord {
  cor: "online" | "ausente" | "offline";
  rotulo: string;
  mensagem: string;
  /**
   * The emoji that the message begins with, or "" if it begins with something else.
   */
  emoji: string;
  titulo: string;
}

export type Availability = "AVAILABLE" | "AWAY" | "UNAVAILABLE";

/** An emoji of several parts stays whole. */
const startingEmoji = /^\p{Extended_Pictographic}(?:\uFE0F|\u200D\p{Extended_Pictographic})*/u;

export function presenceLabel(
  isOnline: boolean,
  { availability = "AVAILABLE", message = "" }: { availability?: Availability; message?: string } = {},
): PresenceRecord {
  // The chosen availability goes before the connection: whoever is unavailable gets "Indisponível"
  // even while online, and "Ausente" appears only for someone connected.
  const [cor, rotulo] = ((): [PresenceRecord["cor"], string] => {
    if (availability === "UNAVAILABLE") return ["offline", "Indisponível"];
    if (!isOnline) return ["offline", "Offline"];
    return availability === "AWAY" ? ["ausente", "Ausente"] : ["online", "Disponível"];
  })();
  // Trimmed first, because the emoji is looked for at the very start; a message of spaces counts
  // as none, so the title is the label alone.
  const mensagem = message.trim();
  return {
    cor,
    rotulo,
    mensagem,
    emoji: startingEmoji.exec(mensagem)?.[0] ?? "",
    titulo: mensagem ? `${rotulo}: ${mensagem}` : rotulo,
  };
}

/** A telephone number has no first name. */
const shortName = (nome: string) => (/\p{L}/u.test(nome) ? nome.trim().split(/\s+/)[0] : nome.trim());
/** More are counted instead of named. */
const MOST_NAMES = 3;
const list = new Intl.ListFormat("pt-BR", { type: "conjunction" });

export function typingText(typists: readonly { nome: string }[], isNamed = false): { texto: string } | null {
  // Null rather than an empty text when nobody types.
  if (!typists.length) return null;
  const names = typists.map(({ nome }) => shortName(nome));
  if (names.length === 1) return { texto: isNamed ? `${names[0]} está digitando…` : "digitando…" };
  // Ana, Bia, Caio and Davi give "Ana, Bia e mais 2"; two or three names are written out.
  const all =
    names.length > MOST_NAMES ? `${names.slice(0, 2).join(", ")} e mais ${names.length - 2}` : list.format(names);
  return { texto: `${all} estão digitando…` };
}
