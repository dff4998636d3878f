/** Simulates the city hall behind the national system: checks declarations and numbers the notes. Its messages are the official ones. */
import { randomInt } from "node:crypto";
import { CidadeSchema, type CidadeJson } from "#schema/endereco/cidade/cidade_pb.js";
import type { CidadeSuportadaJson } from "#schema/nfse/service_pb.js";
import { isSameOwner, onlyCpfCnpj, onlyNumber } from "../../../../src/core/format/text.ts";
import { fromCents, percentOf, sum, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { defineCounterpart, type Refused } from "../../../core/counterparts.ts";
import { publicAddress } from "../../../core/pages.ts";
import { allAt, at, localTime, numberAt, readXml, textAt, writeXml, type XmlRead } from "../../../core/xml.ts";
import { factsOf } from "../../settings/shared/certificate.ts";
import { isCalledBy } from "../../settings/shared/installedCertificate.ts";
import { issuerOf, type Issuer } from "../../nfe/shared/issuer.ts";
import { signerOfXml } from "../../nfe/shared/signature.ts";
import { serviceCodes } from "../data/serviceCodes.ts";
import { NAMESPACE } from "../document.ts";
import { serviceCodeTable } from "./codes.ts";
import { isEvent, isWork } from "./works.ts";

/**
 * The keys form the type `Code`, so a check can answer only with a code listed here.
 */
export const refusals = {
  E0015: "A data de competência informada na DPS não pode ser posterior à data de emissão da DPS.",
  E0310: "O código de tributação nacional informado não existe na lista de serviços nacional.",
  E0322: "O código NBS deve ser informado quando há informações de IBS e CBS.",
  E0370: "O grupo de informações de obra é obrigatório para o código de tributação nacional informado.",
  E0390: "O grupo de informações de atividade ou evento é obrigatório para o código de tributação nacional informado.",
  E1235: "Falha no esquema XML do DF-e.",
};
type Code = keyof typeof refusals;

/**
 * Keyed by plain string, so the compiler does not notice a missing entry: add one for each new
 * refusal. The emission stores the text with the rejection.
 */
export const corrections: Readonly<Record<string, string>> = {
  E0015: "Confira a competência da nota.",
  E0310: "Confira o código de tributação nacional dos serviços da nota.",
  E0322: "Informe o NBS no serviço da nota, ou no cadastro dele.",
  E0370: "Informe o código (CNO), o CIB ou o endereço da obra, na nota.",
  E0390: "Informe o nome, os dias e o lugar do evento, na nota.",
  E1235: "Confira se os dados da nota estão completos.",
};

/**
 * For a cancellation only `chave` and `at` are filled.
 */
export interface CityHallVerdict {
  numero: string;
  chave: string;
  codigoVerificacao: string;
  at: string;
  /** Address of the note on the city hall's site. */
  url: string;
  xml: string;
}

/**
 * `at` in a note's request serves sample notes with a past date; without it, `judge` takes the
 * current time.
 */
export type CityHallRequest =
  { kind: "note"; xml: string; at?: string } | { kind: "cancel"; chave: string; codigo: string; motivo: string };

const COUNTER = "gateway.CityHallNumber";

/**
 * Modulo 11 with weights 2 to 9 from the right, then again from 2. For "12" the sum is 2×2 + 1×3 =
 * 7, and the digit is 11 − 7 = 4. A rest of 0 or 1 would give 11 or 10, which do not fit in one
 * digit, so it becomes 0.
 */
const checkDigit = (body: string): string => {
  const total = [...body].reverse().reduce((result, digit, place) => result + Number(digit) * ((place % 8) + 2), 0);
  const rest = total % 11;
  return String(rest < 2 ? 0 : 11 - rest);
};

/** Access key of fifty digits: city, system, issuer, number, month and a random code. */
function keyOf(city: string, issuer: string, number: number, issuedAt: string): string {
  // Year and month in four digits: a local time starting with "2025-03" gives "2503".
  const month = localTime(issuedAt).slice(2, 7).replace("-", "");
  // The widths are 7 + 1 + 1 + 14 + 13 + 4 + 9 = 49, and the check digit makes fifty. `issuerIn`
  // and `codigoVerificacao` cut by position, so change them together with this layout.
  const body = `${city.padStart(7, "0")}2${issuer.length === 11 ? "1" : "2"}${issuer.padStart(14, "0")}${String(number).padStart(13, "0")}${month}${randomInt(100_000_000, 999_999_999)}`;
  // Letters of an alphanumeric CNPJ count by their character code, such as A = 65 → 5. This
  // applies only to the check digit; the key keeps the letter.
  return body + checkDigit(body.replace(/[A-Z]/g, (letter) => String(letter.charCodeAt(0) % 10)));
}

/**
 * Skips the nine characters of city, system and kind of issuer. A CPF comes back padded with zeros
 * to fourteen.
 */
const issuerIn = (key: string): string => key.slice(9, 23);

const between = (xml: string, element: string): string =>
  new RegExp(`<${element}[ >][\\s\\S]*</${element}>`).exec(xml)?.[0] ?? "";

/**
 * Answers the first fault only, and the order matters: the signature and the required values come
 * before the rules about content.
 */
function faultOf(context: Context, xml: string, declaration: XmlRead): Code | undefined {
  const id = textAt(declaration, "@Id");
  // The element inherits its namespace from DPS. Cut out as text it loses that, and the canonical
  // form that was signed contains it, so it is written back before the signature is checked.
  const signed = between(xml, "infDPS").replace("<infDPS", `<infDPS xmlns="${NAMESPACE}"`);
  const certificate = signerOfXml(signed, id, at(readXml(xml), "DPS.Signature"));
  const issuer = textAt(declaration, "prest.CNPJ") || textAt(declaration, "prest.CPF");
  // The id must be "DPS" and 42 more characters, and the certificate must belong to the issuer
  // named in the declaration.
  if (!/^DPS\w{42}$/.test(id) || !certificate || !isSameOwner(factsOf(certificate).ownerDocument, issuer))
    return "E1235";
  // Written as a negated comparison so that a value that is not a number is refused as well.
  if (!textAt(declaration, "serv.cServ.xDescServ") || !(numberAt(declaration, "valores.vServPrest.vServ") > 0))
    return "E1235";
  // Both are ISO dates, so comparing them as text follows the calendar. The same day passes.
  if (textAt(declaration, "dCompet") > textAt(declaration, "dhEmi").slice(0, 10)) return "E0015";
  const code = textAt(declaration, "serv.cServ.cTribNac");
  // A code is accepted from the standard rows or from the company's own table.
  if (!serviceCodes.some(({ codigoNacional }) => codigoNacional === code) && !serviceCodeTable(context).find(code))
    return "E0310";
  if (isWork(code) && !at(declaration, "serv.obra")) return "E0370";
  if (isEvent(code) && !at(declaration, "serv.atvEvento")) return "E0390";
  return at(declaration, "IBSCBS") && !textAt(declaration, "serv.cServ.cNBS") ? "E0322" : undefined;
}

/**
 * Reads the declaration, looks for a fault, and only then takes a number, so a refused note leaves
 * no gap in the numbering.
 */
export function judge(request: CityHallRequest & { kind: "note" }, context: Context): CityHallVerdict | Refused<Code> {
  const { xml, at: receivedAt = new Date().toISOString() } = request;
  let declaration: XmlRead;
  try {
    declaration = at(readXml(xml), "DPS.infDPS");
  } catch {
    return { refused: "E1235" };
  }
  const fault = faultOf(context, xml, declaration);
  if (fault) return { refused: fault };
  const { store } = context;
  const issuer = textAt(declaration, "prest.CNPJ") || textAt(declaration, "prest.CPF");
  // Each issuer has its own counter, which starts at 1.
  const number = Number(store.get(COUNTER, "", issuer)?.data.last ?? 0) + 1;
  store.put(COUNTER, "", { id: issuer, data: { last: number } });
  const chave = keyOf(textAt(declaration, "cLocEmi"), issuer, number, receivedAt);
  // The nine random digits at the end of the key, without the check digit.
  const codigoVerificacao = chave.slice(-10, -1);
  return {
    numero: String(number),
    chave,
    codigoVerificacao,
    at: receivedAt,
    url: publicAddress(`/consulta-nfse?chave=${chave}`),
    xml: noteXml(xml, declaration, { chave, number, at: receivedAt, issuer: issuerOf(context) }),
  };
}

/** XML of the note: the declaration with the city hall's additions. */
function noteXml(
  xml: string,
  declaration: XmlRead,
  { chave, number, at: receivedAt, issuer }: { chave: string; number: number; at: string; issuer: Issuer },
): string {
  const money = (value: number) => value.toFixed(2);
  const value = (path: string) => numberAt(declaration, `valores.${path}`);
  // An unconditional discount lowers the price before tax. The conditional one is subtracted only
  // from the net value at the end, and so does not reduce the tax.
  const discount = value("vDescCondIncond.vDescIncond");
  const total = value("vServPrest.vServ") - discount;
  const rate = value("trib.tribMun.pAliq");
  const proven = sum(
    allAt(declaration, "valores.vDedRed.documentos.docDedRed").map((document) => numberAt(document, "vDeducaoReducao")),
  );
  // Only one form of deduction counts: the documents if they add up to something, else the fixed
  // value, else the percentage.
  const deducted =
    total - (proven || value("vDedRed.vDR") || fromCents(percentOf(toCents(total), value("vDedRed.pDR"))));
  // With a total of 1000, a deduction of 20% leaves 800, and a reduction of 10% on that leaves a
  // base of 720; at a rate of 5% the ISS is 36. The floor of zero covers deductions larger than
  // the price.
  const base = Math.max(
    0,
    sum([
      deducted,
      -(
        value("trib.tribMun.BM.vRedBCBM") || fromCents(percentOf(toCents(deducted), value("trib.tribMun.BM.pRedBCBM")))
      ),
    ]),
  );
  const iss = fromCents(percentOf(toCents(base), rate));
  const contributions = ["3", "4"].includes(textAt(declaration, "valores.trib.tribFed.piscofins.tpRetPisCofins"))
    ? value("trib.tribFed.piscofins.vPis") + value("trib.tribFed.piscofins.vCofins")
    : 0;
  // ISS is part of the withheld sum unless `tpRetISSQN` is "1"; the customer then pays that much
  // less to the issuer.
  const withheld = sum([
    textAt(declaration, "valores.trib.tribMun.tpRetISSQN") === "1" ? 0 : iss,
    contributions,
    value("trib.tribFed.vRetCP"),
    value("trib.tribFed.vRetIRRF"),
    value("trib.tribFed.vRetCSLL"),
  ]);
  // `writeXml` needs one root, while these elements stand side by side in `infNFSe`; the temporary
  // `head` is therefore stripped again.
  const head = writeXml("head", {
    nNFSe: String(number),
    cLocIncid: textAt(declaration, "serv.locPrest.cLocPrestacao") || textAt(declaration, "cLocEmi"),
    verAplic: "Orbiva 1.0",
    ambGer: "2",
    tpEmis: "1",
    cStat: "100",
    dhProc: localTime(receivedAt),
    nDFSe: String(number),
    emit: {
      CNPJ: textAt(declaration, "prest.CNPJ"),
      CPF: textAt(declaration, "prest.CPF"),
      IM: textAt(declaration, "prest.IM"),
      xNome: issuer.nome,
      enderNac: {
        xLgr: issuer.endereco,
        nro: issuer.numero,
        xBairro: issuer.bairro,
        cMun: issuer.cidadeCodigo,
        UF: issuer.uf,
        CEP: onlyNumber(issuer.cep),
      },
    },
    valores: {
      vBC: money(base),
      pAliqAplic: rate ? money(rate) : undefined,
      vISSQN: money(iss),
      vTotalRet: money(withheld),
      vLiq: money(total - withheld - value("vDescCondIncond.vDescCond")),
    },
  }).replace(/^<head>|<\/head>$/g, "");
  // The declaration goes in whole, with its signature. Its namespace is removed because the new
  // root declares the same one.
  return `<NFSe xmlns="${NAMESPACE}" versao="1.01"><infNFSe Id="NFS${chave}">${head}${xml.replace(` xmlns="${NAMESPACE}"`, "")}</infNFSe></NFSe>`;
}

/** Timeout for the answer, shorter than that of the page. */
const timeoutSeconds = 10;

export const cityHall = defineCounterpart<CityHallRequest, CityHallVerdict, Code>({
  name: "nfse",
  title: "Prefeitura: notas de serviço",
  refusals,
  timeoutSeconds,
  decide(request, context) {
    if (request.kind === "note") return judge(request, context);
    const { chave } = request;
    // The issuer is read from the key itself. Whether the note may still be cancelled is decided
    // before the request, in the cancellation steps.
    if (!isCalledBy(context, issuerIn(chave))) return { refused: "E1235" };
    return { numero: "", chave, codigoVerificacao: "", at: new Date().toISOString(), url: "", xml: "" };
  },
});

// --- Cities

/** Sample cities: one whose service needs an account, and one without a service. */
const WITH_ACCOUNT = "3118601";
const NOT_SERVED = "3144805";

/**
 * Looks for the code as a record id first, padded to 24 characters: "3118601" gets 17 zeros in
 * front. The search by IBGE code covers cities stored under another id.
 */
export function cityOf(context: Context, code: string): CidadeJson | undefined {
  const cities = context.records(CidadeSchema, "");
  return code ? (cities.find(code.padStart(24, "0")) ?? cities.first({ match: { codigoIbge: code } })) : undefined;
}

/**
 * Answers undefined for a missing code, for the city without a service and for one that is not in
 * the register.
 */
export function supportedCity(context: Context, code = ""): CidadeSuportadaJson | undefined {
  const codigoMunicipio = onlyCpfCnpj(code);
  if (!codigoMunicipio || codigoMunicipio === NOT_SERVED) return undefined;
  const city = cityOf(context, codigoMunicipio);
  if (!city) return undefined;
  const asks = codigoMunicipio === WITH_ACCOUNT;
  return {
    codigoMunicipio,
    nome: city.nome,
    uf: city.uf,
    provedor: "nacional",
    exigeUsuarioWebservice: asks,
    exigeSenhaWebservice: asks,
  };
}
