/** Simulates the authority for manifests (MDF-e), which knows the open one of each vehicle. Its messages are the official ones without accents. */
import type { Context } from "../../core/context.ts";
import { defineCounterpart, type Decision, type Refused } from "../../core/counterparts.ts";
import type { Store } from "../../core/store.ts";
import { allAt, at, numberAt, readXml, textAt, type XmlRead } from "../../core/xml.ts";
import { isCalledBy } from "../settings/shared/installedCertificate.ts";
import { issuerIn, newProtocol, signatureFault } from "./ladingAuthority.ts";
import type { Verdict } from "./layout.ts";
import { MDFE } from "./manifestDocument.ts";

/**
 * The keys of this table form the type Code, so a new refusal needs its text here before decide
 * can return it.
 */
const refusals = {
  "204": "Duplicidade de MDF-e",
  "207": "CNPJ do emitente invalido",
  "213": "CNPJ-Base do Emitente difere do CNPJ-Base do Certificado Digital",
  "215": "Falha no Schema XML",
  "217": "MDF-e nao consta na base de dados da SEFAZ",
  "218": "MDF-e ja esta cancelado na base de dados da SEFAZ",
  "220": "MDF-e autorizado ha mais de 24 horas",
  "297": "Assinatura difere do calculado",
  "539": "Duplicidade de MDF-e com diferenca na Chave de Acesso",
  "609": "MDF-e ja esta encerrado na base de dados da SEFAZ",
  "611": "Existe MDF-e nao encerrado para esta placa, tipo de emitente e UF descarregamento",
};
type Code = keyof typeof refusals;

/**
 * Only a manifest can bring its own time; cancelling and closing are stamped with the current one.
 */
export type ManifestRequest =
  | { kind: "manifest"; xml: string; at?: string }
  | { kind: "cancel"; key: string; text: string }
  | { kind: "close"; key: string; /** Where the trip ended. */ city: string; state: string }
  | { kind: "query"; key: string };

const KNOWN = "gateway.MdfeAuthority";
const NUMBERS = "gateway.MdfeAuthorityNumber";
/** Open manifests by plate, kind of issuer and destination state. */
const OPEN = "gateway.MdfeAuthorityOpen";
const CANCEL_HOURS = 24;
const HOUR = 3_600_000;

interface KnownManifest {
  key: string;
  protocol: string;
  at: string;
  /**
   * Kept with the manifest so that its entry among the open ones can be found again when it is
   * closed or cancelled, without reading the XML.
   */
  trip: string;
  state: "open" | "closed" | "cancelled";
}

/**
 * The plate is put in capitals so that its spelling makes no difference: "abc1d23", 1 and "SP"
 * give "ABC1D23-1-SP".
 */
export const tripOf = (plate: string, emitter: unknown, state: string): string =>
  `${plate.toUpperCase()}-${emitter}-${state}`;
export const knownManifest = (store: Store, key: string) =>
  store.get(KNOWN, "", key)?.data as unknown as KnownManifest | undefined;

/**
 * Keeps the three indexes in step, so each change of state must pass through here. Characters 6 to
 * 33 of the key are CNPJ, model, series and number; they leave out date and random code, so the
 * same number is found under a different key.
 */
export function rememberManifest(store: Store, manifest: KnownManifest): void {
  store.put(KNOWN, "", { id: manifest.key, data: { ...manifest } });
  store.put(NUMBERS, "", { id: manifest.key.slice(6, 34), data: { key: manifest.key } });
  // An open manifest takes the entry of its trip. One that is closed or cancelled removes the
  // entry only if it is its own, otherwise it would release a trip that another manifest holds.
  if (manifest.state === "open") store.put(OPEN, "", { id: manifest.trip, data: { key: manifest.key } });
  else if (store.get(OPEN, "", manifest.trip)?.data.key === manifest.key) store.remove(OPEN, "", manifest.trip);
}

/** Whether the document has all elements that the layout requires. */
function isWhole(manifest: XmlRead): boolean {
  const places = allAt(manifest, "infDoc.infMunDescarga");
  const told = [
    "ide.tpEmit",
    "ide.UFIni",
    "ide.UFFim",
    "ide.infMunCarrega.cMunCarrega",
    "emit.IE",
    "infModal.rodo.veicTracao.placa",
    "infModal.rodo.veicTracao.condutor.CPF",
    "tot.cUnid",
  ].every((path) => textAt(manifest, path));
  // The length is tested separately because every() is true for an empty list. Value and quantity
  // of the cargo must both be above zero.
  return (
    told &&
    places.length > 0 &&
    places.every((place) => textAt(place, "cMunDescarga")) &&
    numberAt(manifest, "tot.vCarga") > 0 &&
    numberAt(manifest, "tot.qCarga") > 0
  );
}

/**
 * The order decides which refusal is reported: signature, layout, same key, same number, then open
 * trip. The key must be tested before the number, because a known key would match its number too
 * and give 539 instead of 204. Key and number stay taken after a cancellation, since
 * rememberManifest never removes them.
 */
function judge(xml: string, { store }: Context, receivedAt = new Date().toISOString()): Verdict | Refused<Code> {
  const manifest = at(readXml(xml), "MDFe.infMDFe");
  const fault =
    signatureFault(xml, { part: "infMDFe", root: "MDFe", namespace: MDFE.namespace, prefix: "MDFe" }) ??
    (isWhole(manifest) ? undefined : "215");
  if (fault) return { refused: fault };
  // Cuts off "MDFe", the four letters before the key.
  const key = textAt(manifest, "@Id").slice(4);
  if (knownManifest(store, key)) return { refused: "204" };
  if (store.get(NUMBERS, "", key.slice(6, 34))) return { refused: "539" };
  const trip = tripOf(
    textAt(manifest, "infModal.rodo.veicTracao.placa"),
    textAt(manifest, "ide.tpEmit"),
    textAt(manifest, "ide.UFFim"),
  );
  // One vehicle may have open manifests to different states, but not two with the same kind of
  // issuer and destination state. The refusal names the manifest that has to be closed first.
  const other = knownManifest(store, String(store.get(OPEN, "", trip)?.data.key ?? ""));
  if (other) return { refused: "611", detail: `[chMDFe Nao Encerrada: ${other.key}][NroProtocolo: ${other.protocol}]` };
  const protocol = newProtocol(key);
  // Reached only when nothing was refused, so a refused manifest occupies neither its number nor
  // its trip.
  rememberManifest(store, { key, protocol, at: receivedAt, trip, state: "open" });
  return { cstat: "100", text: "Autorizado o uso do MDF-e", protocol, at: receivedAt };
}

function decide(request: ManifestRequest, context: Context): Verdict | Refused<Code> {
  if (request.kind === "manifest") return judge(request.xml, context, request.at);
  // This comes before the search: a key of another issuer gives 213 whether the manifest is known
  // or not.
  if (!isCalledBy(context, issuerIn(request.key))) return { refused: "213" };
  const known = knownManifest(context.store, request.key);
  if (!known) return { refused: "217" };
  // A query is answered in every state, with the protocol and time of the authorisation even after
  // closing or cancelling.
  if (request.kind === "query") {
    const [cstat, text] = {
      open: ["100", "Autorizado o uso do MDF-e"],
      closed: ["132", "Encerramento de MDF-e homologado"],
      cancelled: ["101", "Cancelamento de MDF-e homologado"],
    }[known.state] as [string, string];
    return { cstat, text, protocol: known.protocol, at: known.at };
  }
  // Both states are final: from here on the manifest is open.
  if (known.state === "cancelled") return { refused: "218" };
  if (known.state === "closed") return { refused: "609" };
  const now = new Date().toISOString();
  // The limit runs from the authorisation and applies to cancelling alone. Exactly 24 hours still
  // pass; one millisecond more gives 220.
  if (request.kind === "cancel" && Date.parse(now) - Date.parse(known.at) > CANCEL_HOURS * HOUR)
    return { refused: "220" };
  // The spread keeps trip and the first protocol: the trip lets rememberManifest free the vehicle
  // for its next manifest. The event's own new protocol is returned but not stored here.
  rememberManifest(context.store, { ...known, state: request.kind === "close" ? "closed" : "cancelled" });
  return { cstat: "135", text: "Evento registrado e vinculado a MDF-e", protocol: newProtocol(known.key), at: now };
}

/**
 * For everything but a query, decideAgain returns the earlier decision. Judging an accepted
 * manifest anew would find its own key and refuse it with 204.
 */
export const manifestAuthority = defineCounterpart<ManifestRequest, Verdict, Code>({
  name: "mdfe",
  title: "SEFAZ: manifestos (MDF-e)",
  refusals,
  decide,
  timeoutSeconds: 10,
  // Answer queries anew, since the manifest's state may have changed.
  decideAgain: (request, before, context) => (request.kind === "query" ? decide(request, context) : before),
});

/**
 * Decides directly and gives the refusal its text from the table. The detail, such as the open
 * manifest of a 611, is added after a space; the filter drops it where there is none.
 */
export const judgeManifest = (context: Context, request: ManifestRequest): Decision<Verdict> => {
  const verdict = decide(request, context);
  return "refused" in verdict
    ? {
        refused: { code: verdict.refused, text: [refusals[verdict.refused], verdict.detail].filter(Boolean).join(" ") },
      }
    : { answer: verdict };
};
