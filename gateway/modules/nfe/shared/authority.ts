/**
 * Simulates the fiscal authority. It checks documents as strictly as the real one does for the most frequent errors, and stores every note of
 * this installation. Its messages are the official ones, with accents.
 */
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import { isSameOwner, isValidCnpj, isValidCpf, onlyCpfCnpj } from "../../../../src/core/format/text.ts";
import { accessKeyDigit, hasKeyForm } from "../../../../src/core/brazil/accessKey.ts";
import { isKnownNcm } from "../../../../src/core/brazil/data/ncm.ts";
import { lineTotal, round, sum, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { defineCounterpart, type Refused } from "../../../core/counterparts.ts";
import type { Store } from "../../../core/store.ts";
import { allAt, at, localTime, numberAt, readXml, textAt, type XmlRead } from "../../../core/xml.ts";
import { factsOf } from "../../settings/shared/certificate.ts";
import { isCalledBy } from "../../settings/shared/installedCertificate.ts";
import { BOTTLED_GAS } from "../../tax/shared/fuels.ts";
import { isTaxedOnce, signedPart } from "../document.ts";
import { signerOfXml } from "./signature.ts";
import { keepXml, readXmlFile } from "./xmlFiles.ts";

/**
 * The keys give the type Code, so refuse accepts only codes listed here. Both services at the end
 * of the file take their texts from this table; a new check needs its code and text here first.
 */
const refusals = {
  "203": "Emissor nao habilitado para emissao da NF-e",
  "204": "Duplicidade de NF-e",
  "206": "NF-e ja esta inutilizada na Base de dados da SEFAZ",
  "207": "CNPJ do emitente invalido",
  "208": "CNPJ do destinatario invalido",
  "213": "CNPJ-Base do Emitente difere do CNPJ-Base do Certificado Digital",
  "217": "NF-e nao consta na base de dados da SEFAZ",
  "218": "NF-e ja esta cancelada na base de dados da SEFAZ",
  "225": "Falha no Schema XML da NFe",
  "232": "IE do destinatario nao informada",
  "237": "CPF do destinatario invalido",
  "241": "Um numero da faixa ja foi utilizado",
  "254": "NF-e complementar nao possui NF referenciada",
  "256": "Uma NF-e da faixa ja esta inutilizada na Base de dados da SEFAZ",
  "297": "Assinatura difere do calculado",
  "321": "NF-e de devolucao de mercadoria nao possui documento fiscal referenciado",
  "501": "Prazo de Cancelamento Superior ao Previsto na Legislacao",
  "502": "Erro na Chave de Acesso - Campo Id nao corresponde a concatenacao dos campos correspondentes",
  "518": "CFOP de entrada para NF-e de saida",
  "519": "CFOP de saida para NF-e de entrada",
  "539": "Duplicidade de NF-e, com diferenca na Chave de Acesso",
  "573": "Duplicidade de Evento",
  "580": "O evento exige uma NF-e autorizada",
  "590": "Informado CST para emissor do Simples Nacional (CRT=1)",
  "591": "Informado CSOSN para emissor que nao e do Simples Nacional (CRT diferente de 1)",
  "596": "Evento apresentado fora do prazo",
  "610": "Total da NF difere do somatorio dos Valores que compoe o Valor Total da NF",
  "629": "Valor do Produto difere do produto Valor Unitario de Comercializacao e Quantidade Comercial",
  "778": "Informado NCM inexistente",
  "853": "Data de vencimento da parcela nao e posterior a data de emissao",
  "855": "Somatorio percentuais de GLP derivado do petroleo, GLGNn e GLGNi diferente de 100",
  "856": "Campo valor de partida nao preenchido para produto GLP",
  "865": "Total dos pagamentos menor que o total da nota",
  "909": "Obrigatoria a informacao do grupo de origem do combustivel",
};
type Code = keyof typeof refusals;

export interface Verdict {
  /** "100" authorised, "101" cancelled, "102" numbers voided, "110" and "302" denied, "135" event registered. */
  cstat: string;
  text: string;
  protocol: string;
  at: string;
  /**
   * Only judgeNote sets it, from the signed XML; withProtocol leaves out digVal when it is absent.
   */
  digest?: string;
}

/**
 * The kind selects the branch in decide and also what decideAgain answers to a repeated request.
 */
export type AuthorityRequest =
  | { kind: "note"; xml: string }
  | {
      kind: "event";
      type: string;
      key: string;
      reason?: string;
      /**
       * CNPJ or CPF of the sender. judgeEvent compares it with the note's issuer for corrections
       * and cancellations, and with its recipient for the other events.
       */
      author: string;
      /** The note in its place. */ substitute?: string;
    }
  | ({ kind: "void"; reason: string; /** Code of the issuer's state. */ state: string } & NumberRange)
  | { kind: "query"; key: string };

/**
 * Both ends belong to the range, so a single number has from equal to to, as faultOf passes it.
 */
interface NumberRange {
  issuer: string;
  /** "55" or "65". */
  model: string;
  series: number;
  from: number;
  to: number;
}

/** A note in the simulated authority's store. */
interface KnownNote {
  key: string;
  issuer: string;
  recipient: string;
  /** "100", "101" or "302". */
  cstat: string;
  protocol: string;
  /**
   * Time of receipt, from which judgeEvent counts its deadlines. Cancelling keeps it.
   */
  at: string;
}

const NOTES = "gateway.SefazNote";
/**
 * Index from issuer, model, series and number (28 digits) to the access key that used them. It
 * finds a number used twice even if the rest of the key differs.
 */
const NUMBERS = "gateway.SefazNumber";
/** Notes that their recipients have not downloaded yet, stored by recipient. */
const WAITING = "gateway.SefazWaiting";
const waitingFor = (document: string) => `sefaz-${document}`;

export const EVENT = {
  cancel: "110111",
  /** Cancels a consumer note in whose place another one was issued offline. */
  substitute: "110112",
  correct: "110110",
  confirm: "210200",
  know: "210210",
  unknown: "210220",
  notCarriedOut: "210240",
} as const;

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/**
 * Hours by model, as read from the access key: 24 for model 55, half an hour for model 65.
 */
const CANCEL_HOURS = { "55": 24, "65": 0.5 } as Record<string, number>;
const SUBSTITUTE_HOURS = 168;
const CORRECTION_DAYS = 30;
const RECIPIENT_DAYS = 180;
/** Simulates a sample customer whose registration was revoked. */
const DENIED_CUSTOMER = "11222333000181";

/**
 * Fifteen digits: a 1, two digits of state code, two of the year, the last seven of the clock in
 * milliseconds and three random ones. It reads only the first two characters of its argument, so
 * judgeVoiding can pass a bare state code in place of an access key.
 */
const newProtocol = (key: string) =>
  `1${key.slice(0, 2)}${new Date().getFullYear() % 100}${String(Date.now()).slice(-7)}${String(Math.floor(Math.random() * 1000)).padStart(3, "0")}`;

export const knownNote = (store: Store, key: string): KnownNote | undefined =>
  store.get(NOTES, "", key)?.data as KnownNote | undefined;

export function remember(store: Store, note: KnownNote, xml?: string): void {
  store.put(NOTES, "", { id: note.key, data: { ...note } });
  // Characters 6 to 33 of the access key are the CNPJ (14), model (2), series (3) and number (9).
  // faultOf cuts out the same slice and judgeVoiding builds the same 28 digits, so all three must
  // change together.
  store.put(NUMBERS, "", { id: note.key.slice(6, 34), data: { key: note.key } });
  // A denied note gets this far too: it is known and uses up its number, but no copy is kept and
  // its recipient has nothing to download.
  if (!xml || note.cstat !== "100") return;
  keepXml(store, "", "authority", note.key, xml);
  store.put(WAITING, waitingFor(note.recipient), { id: note.key, data: { at: note.at } });
}

/** The authority's copy of a note, for its issuer. */
export const issuersCopy = (context: Context, key: string): string => {
  const { store, orgId } = context;
  const { cpfCnpj = "" } = (store.get(OrgSchema.typeName, "", orgId)?.data ?? {}) as OrgJson;
  // The organisation must be the issuer of the note and must also pass isCalledBy for that
  // document. An unknown note has no issuer to match, so the result is empty.
  const isIssuer = knownNote(store, key)?.issuer === onlyCpfCnpj(cpfCnpj) && isCalledBy(context, cpfCnpj);
  return isIssuer ? readXmlFile(store, "", "authority", key) : "";
};

/** Notes to a company that it has not downloaded yet. */
export const waitingNotes = (context: Context, document: string): string[] =>
  isCalledBy(context, document) ? context.store.list(WAITING, waitingFor(document)).map(({ id }) => id) : [];
export const fetched = (store: Store, document: string, key: string): void => {
  // Looks before it removes, so a second call for the same note does nothing.
  if (store.get(WAITING, waitingFor(document), key)) store.remove(WAITING, waitingFor(document), key);
};

const VOIDED = "gateway.SefazVoided";
const voidedBy = (store: Store, issuer: string) =>
  store.list(VOIDED, `sefaz-${issuer}`).map(({ data }) => data as unknown as NumberRange);
/**
 * Two ranges overlap when each begins no later than the other ends. With 10 to 20 voided, a
 * request for 20 to 25 overlaps, since 10 <= 25 and 20 <= 20; one for 21 to 25 does not, since 21
 * > 20. Other models and series never clash.
 */
const isVoided = (store: Store, { issuer, model, series, from, to }: NumberRange): boolean =>
  voidedBy(store, issuer).some(
    (range) => range.model === model && range.series === series && range.from <= to && from <= range.to,
  );

type Refusal = Refused<Code>;
const refuse = (refused: Code, detail?: string): Refusal => ({ refused, detail });

/** Error in an item, which the answer names by number. */
function itemFault(item: XmlRead, index: number, crt: string, isExit: boolean, isSoldOn: boolean): Refusal | undefined {
  const place = `[nItem:${index + 1}]`;
  const cfop = textAt(item, "prod.CFOP");
  // The first digit of a CFOP gives the direction: 1 to 3 for incoming goods, 5 to 7 for outgoing.
  // These tests precede the one for four digits, so a wrong direction gets its own message.
  if (isExit && /^[123]/.test(cfop)) return refuse("518", place);
  if (!isExit && /^[567]/.test(cfop)) return refuse("519", place);
  // The negated comparison also refuses a quantity that is not a number, which "<= 0" would let
  // through.
  if (!/^\d{4}$/.test(cfop) || !textAt(item, "prod.xProd") || !(numberAt(item, "prod.qCom") > 0))
    return refuse("225", place);
  const [price, quantity, total] = ["vUnCom", "qCom", "vProd"].map((name) => numberAt(item, `prod.${name}`));
  // Compared in cents with one cent of tolerance, because issuers round differently. If price
  // times quantity gives 1000 cents, a stated 9.99 or 10.01 passes and 9.98 is refused.
  if (Math.abs(lineTotal(price, quantity) - toCents(total)) > 1) return refuse("629", place);
  // IPI codes of incoming goods begin with 0, or are 49.
  const ipi = textAt(item, "imposto.IPI.IPITrib.CST") || textAt(item, "imposto.IPI.IPINT.CST");
  // Refuses when direction and code disagree. Code 50 on an exit passes; 03 on an exit and 50 on
  // an entry are refused; 49 passes only on an entry. Items without an IPI code skip the test.
  if (ipi && isExit !== /^(5|99)/.test(ipi)) return refuse("225", `${place} CST do IPI`);
  if (!isKnownNcm(textAt(item, "prod.NCM"))) return refuse("778", place);
  const fuel = at(item, "prod.comb");
  if (textAt(fuel, "cProdANP") === BOTTLED_GAS) {
    // Rounded to four places, since decimal shares may add up to slightly more or less than 100 in
    // floating point and an exact comparison would then fail.
    if (round(sum(["pGLP", "pGNn", "pGNi"].map((name) => numberAt(fuel, name))), 4) !== 100)
      return refuse("855", place);
    if (!textAt(fuel, "vPart")) return refuse("856", place);
  }
  // The ICMS element holds a single group whose name varies with the tax code, so the code takes
  // the first child whatever it is called.
  const group = Object.values((at(item, "imposto.ICMS") as Record<string, XmlRead>) ?? {})[0];
  // Regimes 1 and 4 use CSOSN codes. All others, 2 included, must use CST.
  const isSimples = crt === "1" || crt === "4";
  // Fuels taxed once in the chain have no Simples code: all companies use the normal one.
  const cst = textAt(group, "CST");
  if (isSimples && cst && !isTaxedOnce(cst)) return refuse("590", place);
  // The origin group is demanded only if the note is not for a final consumer (indFinal 0), which
  // faultOf passes as isSoldOn.
  if (isTaxedOnce(cst) && isSoldOn && !at(item, "prod.comb.origComb")) return refuse("909", place);
  if (!isSimples && textAt(group, "CSOSN")) return refuse("591", place);
  return textAt(group, "orig") ? undefined : refuse("225", place);
}

function moneyFault(note: XmlRead): Refusal | undefined {
  const total = at(note, "total.ICMSTot");
  const of = (name: string) => numberAt(total, name);
  // Additions minus discount and relieved ICMS. Products of 100.00, freight of 10.00 and a
  // discount of 5.00 must give a vNF of 105.00.
  const expected = sum([
    of("vProd"),
    of("vST"),
    of("vFCPST"),
    of("vFrete"),
    of("vSeg"),
    of("vOutro"),
    of("vII"),
    of("vIPI"),
    -of("vDesc"),
    -of("vICMSDeson"),
  ]);
  const items = sum(allAt(note, "det").map((item) => numberAt(item, "prod.vProd")));
  // Two separate sums must agree to the cent: the total of the note with its components, and the
  // stated product total with the items.
  if (toCents(expected) !== toCents(of("vNF")) || toCents(items) !== toCents(of("vProd"))) return refuse("610");
  const paid = allAt(note, "pag.detPag");
  // Payment code 90 means no payment, so one such entry lifts the comparison with the total.
  // Otherwise paying more than the total is accepted, as with change in cash.
  const isFree = paid.some((payment) => textAt(payment, "tPag") === "90");
  if (!isFree && sum(paid.map((payment) => numberAt(payment, "vPag"))) < of("vNF")) return refuse("865");
  const issued = textAt(note, "ide.dhEmi").slice(0, 10);
  // ISO dates sort as text, so strings can be compared directly. An instalment due on the very day
  // of issue is refused too.
  const early = allAt(note, "cobr.dup").find((part) => textAt(part, "dVenc") <= issued);
  return early ? refuse("853", `[nDup:${textAt(early, "nDup")}]`) : undefined;
}

function partiesFault(note: XmlRead): Refusal | undefined {
  const buyer = at(note, "dest");
  const [cnpj, cpf] = [textAt(buyer, "CNPJ"), textAt(buyer, "CPF")];
  if (!isValidCnpj(textAt(note, "emit.CNPJ"))) return refuse("207");
  if (cnpj && !isValidCnpj(cnpj)) return refuse("208");
  if (cpf && !isValidCpf(cpf)) return refuse("237");
  // Model 55 needs an identified buyer; a consumer note, model 65, may go without one.
  if (textAt(note, "ide.mod") === "55" && !cnpj && !cpf) return refuse("208");
  if (textAt(buyer, "indIEDest") === "1" && !textAt(buyer, "IE")) return refuse("232");
  return undefined;
}

/**
 * The first fault found is the answer, so the order decides which code the issuer sees: signature
 * and certificate, access key, number already used or voided, references and required fields, then
 * parties, items and money.
 */
function faultOf(store: Store, xml: string, note: XmlRead, key: string): Refusal | undefined {
  const issuer = textAt(note, "emit.CNPJ");
  // The signature must refer to this note's own Id, "NFe" plus the key. Without a signer the
  // answer is 297.
  const certificate = signerOfXml(signedPart(xml, "infNFe"), `NFe${key}`, at(readXml(xml), "NFe.Signature"));
  if (!certificate) return refuse("297");
  if (!isSameOwner(factsOf(certificate).ownerDocument, issuer)) return refuse("213");
  // Pads to whatever length is given, not just two: series 1 becomes 001 and number 42 becomes
  // 000000042.
  const two = (text: string, length: number) => text.padStart(length, "0");
  // Rebuilds the first 43 digits of the key from the note's fields, in the fixed official order;
  // the check digit makes 44. Year and month come from the issue date, so 2025-03 gives 2503.
  const parts = [
    textAt(note, "ide.cUF"),
    textAt(note, "ide.dhEmi").slice(2, 4) + textAt(note, "ide.dhEmi").slice(5, 7),
    two(issuer, 14),
    textAt(note, "ide.mod"),
    two(textAt(note, "ide.serie"), 3),
    two(textAt(note, "ide.nNF"), 9),
    textAt(note, "ide.tpEmis"),
    textAt(note, "ide.cNF"),
  ].join("");
  if (parts + accessKeyDigit(parts) !== key) return refuse("502");
  const other = store.get(NUMBERS, "", key.slice(6, 34))?.data.key;
  // The same key means the same note sent twice. Another key under the same number is a different
  // note, and the answer names the one already stored.
  if (other === key) return refuse("204");
  if (other) return refuse("539", `[chNFe:${other}]`);
  const number = numberAt(note, "ide.nNF");
  if (
    isVoided(store, {
      issuer,
      model: textAt(note, "ide.mod"),
      series: numberAt(note, "ide.serie"),
      from: number,
      to: number,
    })
  )
    return refuse("206");
  const isExit = textAt(note, "ide.tpNF") === "1";
  // Purpose 2 is a complementary note and 4 a return; both must refer to an earlier document.
  const unreferenced = { "2": "254", "4": "321" } as const;
  const missing = unreferenced[textAt(note, "ide.finNFe") as keyof typeof unreferenced];
  if (missing && !allAt(note, "ide.NFref").length) return refuse(missing);
  const items = allAt(note, "det");
  if (!items.length || !textAt(note, "emit.IE") || !textAt(note, "ide.natOp")) return refuse("225");
  const inItems = items
    .map((item, index) =>
      itemFault(item, index, textAt(note, "emit.CRT"), isExit, textAt(note, "ide.indFinal") === "0"),
    )
    .find(Boolean);
  // Faults of the parties win over those of the items, though the items were examined first. The
  // money is checked only when both are in order.
  return partiesFault(note) ?? inItems ?? moneyFault(note);
}

export function judgeNote(xml: string, { store }: Context, receivedAt = new Date().toISOString()): Verdict | Refusal {
  let note: XmlRead;
  try {
    note = at(readXml(xml), "NFe.infNFe");
  } catch {
    return refuse("225");
  }
  // The Id is the key with "NFe" in front.
  const key = textAt(note, "@Id").slice(3);
  if (!hasKeyForm(key)) return refuse("502");
  const fault = faultOf(store, xml, note, key);
  if (fault) return fault;
  const recipient = textAt(note, "dest.CNPJ") || textAt(note, "dest.CPF");
  // Denial is a verdict, not a refusal: it comes after all checks, gets a protocol and is stored
  // with its number.
  const isDenied = recipient === DENIED_CUSTOMER;
  const verdict: Verdict = {
    cstat: isDenied ? "302" : "100",
    text: isDenied ? "Uso Denegado: Irregularidade fiscal do destinatario" : "Autorizado o uso da NF-e",
    protocol: newProtocol(key),
    at: receivedAt,
    digest: /<DigestValue>([^<]+)/.exec(xml)?.[1],
  };
  remember(
    store,
    {
      key,
      issuer: textAt(note, "emit.CNPJ"),
      recipient,
      cstat: verdict.cstat,
      protocol: verdict.protocol,
      at: verdict.at,
    },
    withProtocol(xml, key, verdict),
  );
  return verdict;
}

function judgeEvent(request: AuthorityRequest & { kind: "event" }, context: Context): Verdict | Refusal {
  const { store } = context;
  const { key, type, author } = request;
  if (!isCalledBy(context, author)) return refuse("213");
  const known = knownNote(store, key);
  if (!known) return refuse("217");
  // Milliseconds since the authority received the note, not since the issue date written in it.
  const age = Date.now() - Date.parse(known.at);
  if (type === EVENT.correct) {
    if (known.issuer !== onlyCpfCnpj(author)) return refuse("203");
    if (known.cstat !== "100") return refuse("580");
    if (age > CORRECTION_DAYS * DAY) return refuse("596");
  } else if (type === EVENT.cancel || type === EVENT.substitute) {
    const { substitute = "" } = request;
    if (known.issuer !== onlyCpfCnpj(author)) return refuse("203");
    if (known.cstat === "101") return refuse("218");
    // The note issued in its place must itself be stored as authorised before the first one can be
    // cancelled.
    if (type === EVENT.substitute && knownNote(store, substitute)?.cstat !== "100") return refuse("580");
    const hours = type === EVENT.substitute ? SUBSTITUTE_HOURS : CANCEL_HOURS[key.slice(20, 22)];
    if (age > hours * HOUR) return refuse("501");
    // Only cancellations change the stored note. Its protocol and time remain, and the entry in
    // NUMBERS is untouched, so a cancelled note's number cannot be used again.
    store.put(NOTES, "", { id: key, data: { ...known, cstat: "101" } });
  } else if (known.recipient !== onlyCpfCnpj(author)) return refuse("203");
  else if (age > RECIPIENT_DAYS * DAY) return refuse("596");
  else if (known.cstat === "101") return refuse("218");
  return {
    cstat: "135",
    text: "Evento registrado e vinculado a NF-e",
    protocol: newProtocol(key),
    at: new Date().toISOString(),
  };
}

function judgeVoiding({ state, ...range }: NumberRange & { state: string }, context: Context): Verdict | Refusal {
  const { store } = context;
  const { issuer, model, series, from, to } = range;
  if (!isCalledBy(context, issuer)) return refuse("213");
  const place = issuer.padStart(14, "0") + model + String(series).padStart(3, "0");
  // Looks up each number of the range, both ends included, under the same 28 digits that remember
  // writes. Denied and cancelled notes count as used.
  for (let number = from; number <= to; number++)
    if (store.get(NUMBERS, "", place + String(number).padStart(9, "0"))) return refuse("241");
  if (isVoided(store, range)) return refuse("256");
  // The fields are listed one by one because range also carries the request's kind and reason at
  // run time, which do not belong in the store.
  store.put(VOIDED, `sefaz-${issuer}`, { id: `${place}${from}-${to}`, data: { issuer, model, series, from, to } });
  return {
    cstat: "102",
    text: "Inutilizacao de numero homologado",
    protocol: newProtocol(state),
    at: new Date().toISOString(),
  };
}

function judgeQuery(key: string, { store }: Context): Verdict | Refusal {
  const known = knownNote(store, key);
  if (!known) return refuse("217");
  // One text for each state a stored note can have. A cancelled note still answers with the
  // protocol of its authorisation.
  const texts: Record<string, string> = {
    "100": "Autorizado o uso da NF-e",
    "101": "Cancelamento de NF-e homologado",
    "302": "Uso Denegado",
  };
  return { cstat: known.cstat, text: texts[known.cstat], protocol: known.protocol, at: known.at };
}

function decide(request: AuthorityRequest, context: Context): Verdict | Refusal {
  switch (request.kind) {
    case "note":
      return judgeNote(request.xml, context);
    case "event":
      return judgeEvent(request, context);
    case "void":
      return judgeVoiding(request, context);
    default:
      return judgeQuery(request.key, context);
  }
}

/**
 * The earlier verdict is not repeated: a note is answered as a duplicate, an event or a voiding as
 * a duplicate event. A query changes nothing, so it reads the store anew and shows a cancellation
 * made since.
 */
const decideAgain = (request: AuthorityRequest, _before: Verdict, context: Context): Verdict | Refusal =>
  request.kind === "query" ? judgeQuery(request.key, context) : refuse(request.kind === "note" ? "204" : "573");

/** Timeout for the authority's answer. */
const timeoutSeconds = 30;

export const sefaz = defineCounterpart<AuthorityRequest, Verdict, Code>({
  name: "sefaz",
  title: "SEFAZ: notas fiscais",
  refusals,
  decide,
  decideAgain,
  timeoutSeconds,
});

/** The contingency service, which replaces an unavailable state service and has the same notes. */
export const contingency = defineCounterpart<AuthorityRequest, Verdict, Code>({
  name: "sefaz-svc",
  title: "SEFAZ Virtual de Contingência",
  refusals,
  decide,
  decideAgain,
  timeoutSeconds,
});

/** The document together with the authority's protocol, as companies store and pass it on. */
export function withProtocol(xml: string, key: string, { cstat, text, protocol, at, digest }: Verdict): string {
  const answer =
    `<protNFe versao="4.00"><infProt><tpAmb>2</tpAmb><verAplic>1.0</verAplic><chNFe>${key}</chNFe><dhRecbto>${localTime(at)}</dhRecbto>` +
    `<nProt>${protocol}</nProt>${digest ? `<digVal>${digest}</digVal>` : ""}<cStat>${cstat}</cStat><xMotivo>${text}</xMotivo></infProt></protNFe>`;
  // The note goes in character for character, because reformatting could break its signature. It
  // must come without an XML declaration of its own, which is only allowed at the very start of a
  // document.
  return `<?xml version="1.0" encoding="UTF-8"?><nfeProc xmlns="http://www.portalfiscal.inf.br/nfe" versao="4.00">${xml}${answer}</nfeProc>`;
}
