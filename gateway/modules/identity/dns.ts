/** Simulated DNS: a page on which records of domains are edited, as at a provider, and the look-up for checks of domains. */
import { invalid } from "../../core/errors.ts";
import { clientSettings, definePage, demoPage, escapeHtml } from "../../core/pages.ts";
import { path } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { digest } from "../../core/digest.ts";

/**
 * Ids are computed from a text instead of being stored, so writeRecords can answer them without
 * keeping a table.
 */
const idOf = (text: string) => digest(text).slice(0, 32);

/**
 * The whole zone is one text in one record, whose key names no company: all companies share it, as
 * they would the public DNS.
 */
const ZONE = "gateway.Zone";
const DNS_PATH = "/dns";
/**
 * The longest text, in characters, that the page may publish.
 */
const MOST = 20_000;

/**
 * Before anything was published there is no record, and the zone reads as an empty text.
 */
const textOf = (store: Store): string => String(store.get(ZONE, "", "zone")?.data.text ?? "");

export const writeZone = (store: Store, text: string): void => store.put(ZONE, "", { id: "zone", data: { text } });

/**
 * Makes names comparable: "Loja.Serra.com.br." becomes "loja.serra.com.br".
 */
const bare = (name: string) => name.toLowerCase().replace(/\.$/, "");

/** A line of a zone: name, type and value, with or without a TTL ("loja.exemplo.com.br 300 IN CNAME …"). */
const LINE = /^(\S+)\s+(?:\d+\s+)?(?:IN\s+)?(TXT|CNAME)\s+(.+)$/i;

/** Looks up the values of a name. */
export function lookUp(store: Store, type: "TXT" | "CNAME", name: string): string[] {
  return textOf(store)
    .split("\n")
    .flatMap((line) => {
      // A line that does not match leaves kind empty, which equals neither type, so it is skipped.
      // TTL and IN are matched but not captured.
      const [, owner = "", kind = "", value = ""] = LINE.exec(line.trim()) ?? [];
      if (kind.toUpperCase() !== type || bare(owner) !== bare(name)) return [];
      // A TXT value loses its enclosing quotes but keeps its case, since it may hold a token. A
      // CNAME value is itself a host name and is normalised like one.
      return [type === "TXT" ? value.replace(/^"(.*)"$/, "$1") : bare(value)];
    });
}

/**
 * The type must be in upper case, because writeRecords compares it with the upper-cased type of
 * each line.
 */
interface DnsEntry {
  name: string;
  type: string;
  value: string;
}

/** The registered domain of a host name: "serra.com.br" for "loja.serra.com.br". */
function zoneOf(hostname: string): string {
  const labels = bare(hostname).split(".");
  // For "loja.serra.com.br" the last label has 2 letters and "com" has 3, so three labels remain:
  // "serra.com.br". For "loja.serra.com" the last label has 3, so two remain: "serra.com". The 9
  // makes a name with a single label fail the test.
  const isOfCountry = labels.at(-1)?.length === 2 && (labels.at(-2)?.length ?? 9) <= 4;
  return labels.slice(isOfCountry ? -3 : -2).join(".");
}

/**
 * Writes records as a provider does for its customer, replacing those with the same name and type. Answers the ids of zone
 * and records there.
 */
export function writeRecords(
  store: Store,
  records: readonly DnsEntry[],
): { zone: { id: string; name: string }; ids: Record<string, string> } {
  // Name and type must both match, so writing a CNAME leaves a TXT record of the same name alone.
  const isReplaced = (line: string) => {
    const [, owner = "", kind = ""] = LINE.exec(line.trim()) ?? [];
    return records.some(({ name, type }) => bare(owner) === bare(name) && kind.toUpperCase() === type);
  };
  const kept = textOf(store)
    .split("\n")
    .filter((line) => line.trim() && !isReplaced(line));
  writeZone(store, [...kept, ...records.map(({ name, type, value }) => `${name} ${type} ${value}`)].join("\n"));
  // The first record names the zone for all of them, so one call should carry records of one
  // domain only. The ids are keyed by type, which leaves room for one record of each.
  const name = zoneOf(records[0]?.name ?? "");
  return {
    zone: { id: idOf(name), name },
    ids: Object.fromEntries(records.map((record) => [record.type, idOf(`${record.type} ${record.name}`)])),
  };
}

path(
  "POST",
  "/public/dns-zone",
  ({ text }, { store }) => {
    if (typeof text !== "string" || text.length > MOST) throw invalid("Escreva os registros, um por linha.", "text");
    // Blank lines may separate records. The first wrong line refuses the whole text, so the zone
    // is never half replaced.
    const wrong = text.split("\n").find((line) => line.trim() && !LINE.test(line.trim()));
    if (wrong) throw invalid(`Esta linha não é um registro TXT nem CNAME: ${wrong.trim()}`, "text");
    writeZone(store, text);
    return {};
  },
  { public: true },
);

const style = `
  body { max-width: 860px; }
  textarea { box-sizing: border-box; width: 100%; height: 320px; padding: 12px; border: 1px solid var(--line); border-radius: 8px;
    background: var(--card); font: 13px/1.6 ui-monospace, monospace; white-space: pre; }
  button { padding: 10px 18px; border: 0; border-radius: 6px; background: var(--accent); color: var(--on); font: 500 15px system-ui; cursor: pointer; }
  output { margin-left: 12px; }
`;

/**
 * Answers are written as textContent, so a refused line that comes back in the message is not read
 * as HTML.
 */
const script = `
  const [form, field, result] = ["form", "textarea", "output"].map((name) => document.querySelector(name));
  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    const answer = await fetch("/api/public/dns-zone", { method: "POST", body: JSON.stringify({ text: field.value }) });
    result.textContent = answer.ok ? "Publicado. Volte à tela de domínios e valide." : (await answer.json()).message;
  });
`;

// The stored text is escaped, or a closing textarea tag inside a record would end the field early.
definePage(DNS_PATH, (store) =>
  demoPage({
    title: "DNS de demonstração",
    intro: `Este servidor não consulta a internet: aqui ficam os registros que o provedor do domínio teria. Cole os que a tela
      de domínios pede, um por linha, com nome, tipo e valor.`,
    body: `<form>
    <textarea aria-label="Registros" spellcheck="false">${escapeHtml(textOf(store))}</textarea>
    <p><button>Publicar</button><output role="status"></output></p>
  </form>`,
    style,
    script,
  }),
);

clientSettings.dnsUrl = DNS_PATH;
