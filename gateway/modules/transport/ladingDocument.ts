/** Writes a bill of lading as XML in the official layout. */
import type { CteJson, ParteJson, TomadorJson } from "#schema/cte/cte_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents, percentOf, toCents, type Cents, type Decimal } from "../../../src/core/money/money.ts";
import { FULLY_TAXED, PIS_COFINS_END } from "../../../src/modules/tax/shared/reform.ts";
import {
  COMPLEMENT,
  componentName,
  foreignIcms,
  isHandedOn,
  normalizaEnum,
  optionsModal,
  optionsTipoCte,
  optionsTipoServico,
  optionsTomadorServico,
  SUBSTITUTE,
  type NumberOption,
} from "../../../src/modules/transport/shared/ladingCodes.ts";
import { localTime, writeXml, type XmlObject } from "../../core/xml.ts";
import { crtOf, type Issuer } from "../nfe/shared/issuer.ts";
import { documentElement, registrationOf } from "../nfe/shared/anyDocument.ts";
import { neighbourhoodText } from "../nfe/shared/fiscalText.ts";
import type { Signer } from "../settings/shared/certificate.ts";
import { ratesOn } from "../tax/shared/rates.ts";
import {
  digits,
  ENVIRONMENT,
  fixed,
  issuerAddress,
  mailOf,
  optional,
  phoneOf,
  PROGRAM,
  signedDocument,
  text,
} from "./layout.ts";

/**
 * Shared with ladingEmission.ts, which passes it on for the protocol and the events, so that a
 * bill and its events agree on namespace and version.
 */
export const CTE = {
  name: "cte",
  short: "CTe",
  namespace: "http://www.portalfiscal.inf.br/cte",
  version: "4.00",
} as const;
/**
 * Written as xNome of sender, dispatcher, receiver and recipient in place of the recorded name.
 * The issuer, and a payer who is none of these parties, keep their own names.
 */
const TEST_NAME = "CTE EMITIDO EM AMBIENTE DE HOMOLOGACAO - SEM VALOR FISCAL";

/**
 * Turns a stored value into the code of the layout in two steps: normalizaEnum gives the option's
 * value, and the option holds the code. A value that fits no option throws here, so each list must
 * cover all that normalizaEnum can return for it.
 */
const codeOf = (options: readonly NumberOption[], value: unknown): string =>
  options.find((option) => option.value === normalizaEnum(value, options))!.code!;

/** The party who pays for the freight, by his role; "Outros" means somebody else. */
export function partyOfTaker(cte: CteJson): ParteJson | undefined {
  const role = normalizaEnum(cte.tomador?.servico, optionsTomadorServico);
  // The order of this list is the order of the roles from 1: role 3 reads index 2, the recebedor.
  // A role past the fourth finds nothing and gives undefined, which callers take as a payer
  // outside the parties.
  return [cte.remetente, cte.expedidor, cte.recebedor, cte.destinatario][role - 1];
}

/** Bills of lading of other carriers, for whom this company carries the goods all the way or a part of it. */
export function earlierCarriers(cte: CteJson, issuer: Issuer): { carrier?: TomadorJson; key: string }[] {
  const { tomador, expedidor, recebedor, remetente, destinatario, documentosReferenciados = [] } = cte;
  // An access key has 44 digits, and its parts are read by position: 6 to 19 are the issuer's
  // CNPJ, 20 and 21 the model. Only keys of model 57 from another CNPJ remain, so the company's
  // own bills are never taken for an earlier carrier's. The CNPJ is then looked up among the
  // parties, the payer first, since the key holds no name. Without a match the entry stays, with
  // no carrier, for ladingFaults to report.
  return (isHandedOn(cte) ? documentosReferenciados : [])
    .map(({ chave = "" }) => ({ key: chave, document: chave.slice(6, 20) }))
    .filter(({ key, document }) => key.slice(20, 22) === "57" && document !== issuer.cnpj)
    .map(({ key, document }) => ({
      key,
      carrier: [tomador, expedidor, recebedor, remetente, destinatario].find(
        (party) => party?.nome && onlyCpfCnpj(party.documento) === document,
      ),
    }));
}

/**
 * Serves the parties and an outside payer alike, as both have the same fields. An address without
 * a house number gets "S/N".
 */
const addressOf = ({ endereco, numero, complemento, bairro, cidadeCodigo, cidade, cep, uf }: ParteJson): XmlObject => ({
  xLgr: text(endereco),
  nro: text(numero) ?? "S/N",
  xCpl: text(complemento),
  xBairro: neighbourhoodText(bairro),
  cMun: String(cidadeCodigo ?? ""),
  xMun: text(cidade),
  CEP: digits(cep),
  UF: uf,
});

/**
 * The element for the address has a different name for each party, hence the parameter. A party
 * without a document is left out as a whole, even if it has a name; ladingFaults refuses such a
 * party beforehand.
 */
const party = (parte: ParteJson | undefined, address: string): XmlObject | undefined =>
  parte?.documento
    ? {
        ...documentElement(parte.documento),
        IE: registrationOf(parte.ie),
        xNome: TEST_NAME,
        fone: phoneOf(parte.fone),
        [address]: addressOf(parte),
        email: mailOf(parte.email),
      }
    : undefined;

/**
 * A payer who is one of the parties is named by his code alone. For code "4" the full data must be
 * written: document, name and registration come from the record, while address, phone and mail
 * come from the outsider, because this record's tomador is not read for them.
 */
const taker = (cte: CteJson, outsider?: ParteJson): XmlObject => {
  const role = codeOf(optionsTomadorServico, cte.tomador?.servico);
  const { documento, nome, ie } = cte.tomador ?? {};
  return role === "4"
    ? {
        toma4: {
          toma: role,
          ...documentElement(documento),
          IE: registrationOf(ie),
          xNome: text(nome),
          fone: phoneOf(outsider?.fone),
          enderToma: addressOf(outsider ?? {}),
          email: mailOf(outsider?.email),
        },
      }
    : { toma3: { toma: role } };
};

/** The payer's ICMS status: "1" pays it, "2" is exempt from registration, "9" does not pay it. */
const takerKind = (cte: CteJson): string => {
  // The party's own registration comes first. The one under tomador counts only when the payer is
  // none of the parties.
  const ie = registrationOf((partyOfTaker(cte) ?? cte.tomador)?.ie);
  return ie === "ISENTO" ? "2" : ie ? "1" : "9";
};

function icms(cte: CteJson, issuer: Issuer): XmlObject {
  // Regimes other than NORMAL get this fixed group without amounts, whatever ICMS values the
  // record holds. So the tests below run for NORMAL alone.
  if (issuer.regime !== "NORMAL") return { ICMSSN: { CST: "90", indSN: "1" } };
  const { icmsCst = "", icmsVBc, icmsPIcms, icmsVIcms, icmsPRedBc } = cte;
  // Must come before the tests of the CST: a transport that foreignIcms picks out goes into this
  // group with CST 90, even if the record says 00 or 20.
  if (foreignIcms(cte, issuer.uf))
    return {
      ICMSOutraUF: {
        CST: "90",
        pRedBCOutraUF: optional(icmsPRedBc),
        vBCOutraUF: fixed(icmsVBc),
        pICMSOutraUF: fixed(icmsPIcms),
        vICMSOutraUF: fixed(icmsVIcms),
      },
    };
  // Shared by the groups for 00, 20 and 90. In 20 and 90 the reduction of the base is put before
  // these three, as the layout wants it.
  const amounts = { vBC: fixed(icmsVBc), pICMS: fixed(icmsPIcms), vICMS: fixed(icmsVIcms) };
  if (icmsCst === "20") return { ICMS20: { CST: "20", pRedBC: fixed(icmsPRedBc), ...amounts } };
  // Three statuses share one group, which carries the status itself and no amounts.
  if (["40", "41", "51"].includes(icmsCst)) return { ICMS45: { CST: icmsCst } };
  // The same three fields as above, but under the names for tax already withheld and with the rate
  // last, so amounts cannot be reused.
  if (icmsCst === "60")
    return {
      ICMS60: { CST: "60", vBCSTRet: fixed(icmsVBc), vICMSSTRet: fixed(icmsVIcms), pICMSSTRet: fixed(icmsPIcms) },
    };
  if (icmsCst === "90") return { ICMS90: { CST: "90", pRedBC: optional(icmsPRedBc), ...amounts } };
  // What remains is 00, and an empty CST would land here too. For the NORMAL regime ladingFaults
  // refuses an empty one first.
  return { ICMS00: { CST: "00", ...amounts } };
}

/** IBS and CBS, once they stand in the place of PIS and COFINS, and the total with them. ICMS is no part of their base. */
function reform({ valorPrestacao, icmsVIcms, dataEmissao }: CteJson, { regime }: Issuer): XmlObject {
  const day = dayOf(dataEmissao!);
  // Needs the NORMAL regime, a day on or after PIS_COFINS_END and known rates. Otherwise the
  // result is an empty object, which adds nothing when spread into the taxes.
  const rates = regime === "NORMAL" && day >= PIS_COFINS_END ? ratesOn(day) : undefined;
  if (!rates) return {};
  // Reckoned in whole cents to avoid fractions: a freight of 1000.00 with 120.00 of ICMS gives
  // 100000 - 12000 = 88000.
  const base = toCents(valorPrestacao) - toCents(icmsVIcms);
  // Each tax is taken from the same base, not from one already reduced by another. The order of
  // the rates must match that of the names on the left.
  const [state, city, cbs] = [rates.ibsUf, rates.ibsMunicipio, rates.cbs].map((rate) => percentOf(base, rate));
  // Builds the pair of rate and amount under names made from the tax: "CBS" gives pCBS and vCBS.
  const tax = (name: string, rate: Decimal, cents: Cents) => ({
    [`p${name}`]: fixed(rate, 4),
    [`v${name}`]: fixed(fromCents(cents)),
  });
  // The status is the first three characters of the classification, so the two cannot drift apart.
  // vIBS adds the two computed shares, so it agrees with them to the cent. With supposed rates of
  // 1, 0.5 and 8 percent, the base of 880.00 gives 8.80, 4.40 and 70.40: vIBS is 13.20, and the
  // total is 1083.60, since it starts from the whole freight with its ICMS.
  return {
    IBSCBS: {
      CST: FULLY_TAXED.slice(0, 3),
      cClassTrib: FULLY_TAXED,
      gIBSCBS: {
        vBC: fixed(fromCents(base)),
        gIBSUF: tax("IBSUF", rates.ibsUf, state!),
        gIBSMun: tax("IBSMun", rates.ibsMunicipio, city!),
        vIBS: fixed(fromCents(state! + city!)),
        gCBS: tax("CBS", rates.cbs, cbs!),
      },
    },
    vTotDFe: fixed(fromCents(toCents(valorPrestacao) + state! + city! + cbs!)),
  };
}

/**
 * A measure that is empty or zero gets no entry: 1200 of weight and no volumes give one row.
 * ladingFaults makes sure that at least one of them is there.
 */
const weights = ({ pesoTotal, quantidadeCarga }: CteJson): XmlObject[] => [
  ...(Number(pesoTotal) ? [{ cUnid: "01", tpMed: "PESO BRUTO", qCarga: fixed(pesoTotal, 4) }] : []),
  ...(Number(quantidadeCarga) ? [{ cUnid: "03", tpMed: "VOLUMES", qCarga: fixed(quantidadeCarga, 4) }] : []),
];

/**
 * Facts that lie outside the record. They are looked up by the caller, so that signedLading itself
 * reads no records.
 */
interface Payers {
  /** The payer with his address, if he is none of the parties. */
  outsider?: ParteJson;
  /** Somebody else pays than for the freight that this one replaces. */
  isAnother?: boolean;
}

/** The signed XML. The record must have its number, series, key and time of issue. */
export function signedLading(
  cte: CteJson,
  issuer: Issuer,
  signer: Signer,
  { outsider, isAnother }: Payers = {},
): string {
  const { chave = "", documentosReferenciados = [], componentesPrestacao = [] } = cte;
  // Splits the keys by the model within them: true gives the documents of the goods, false the
  // bills of lading of model 57.
  const keysOf = (isGoods: boolean) =>
    documentosReferenciados
      .map((document) => onlyCpfCnpj(document.chave))
      .filter((key) => (key.slice(20, 22) !== "57") === isGoods);
  const earlier = earlierCarriers(cte, issuer);
  // Among the bills of lading, those of earlier carriers are set apart, and the first that remains
  // is the one replaced. Without this step a handed-on substitute could name another carrier's
  // bill as its original.
  const [replaced] = keysOf(false).filter((chave) => !earlier.some(({ key }) => key === chave));
  const notes = keysOf(true);
  const city = (code?: number) => String(code ?? "");
  const supplement = writeXml("infCTeSupl", {
    qrCodCTe: `https://dfe-portal.svrs.rs.gov.br/cte/qrCode?chCTe=${chave}&tpAmb=${ENVIRONMENT}`,
  });
  // The layout prescribes a sequence of elements, so the properties stand in that order and a new
  // one must go in its proper place. State, random code and check digit are cut from the key (0 to
  // 1, 35 to 42, and 43), so they cannot differ from it. Either infCTeNorm or infCteComp is
  // filled, never both: a complement only lists the keys that it adds to. docAnt appears only with
  // earlier carriers, and infCteSub only for a substitute whose original was found.
  return signedDocument(
    {
      name: "CTe",
      part: "infCte",
      namespace: CTE.namespace,
      version: CTE.version,
      id: `CTe${chave}`,
      supplement,
      content: {
        ide: {
          cUF: chave.slice(0, 2),
          cCT: chave.slice(35, 43),
          CFOP: digits(cte.cfop),
          natOp: text(cte.naturezaOperacao) ?? "PRESTACAO DE SERVICO DE TRANSPORTE",
          mod: "57",
          serie: cte.serie,
          nCT: cte.numero,
          dhEmi: localTime(cte.dataEmissao!),
          tpImp: "1",
          tpEmis: "1",
          cDV: chave.slice(43),
          tpAmb: ENVIRONMENT,
          tpCTe: codeOf(optionsTipoCte, cte.tipoCte),
          procEmi: "0",
          verProc: PROGRAM,
          indGlobalizado: cte.cteGlobalizado ? "1" : undefined,
          cMunEnv: issuer.cidadeCodigo,
          xMunEnv: text(issuer.cidade),
          UFEnv: issuer.uf,
          modal: codeOf(optionsModal, cte.modal),
          tpServ: codeOf(optionsTipoServico, cte.tipoServico),
          cMunIni: city(cte.municipioInicioCodigo),
          xMunIni: text(cte.municipioInicioNome),
          UFIni: cte.ufInicio,
          cMunFim: city(cte.municipioFimCodigo),
          xMunFim: text(cte.municipioFimNome),
          UFFim: cte.ufFim,
          retira: "1",
          indIEToma: takerKind(cte),
          ...taker(cte, outsider),
        },
        compl: cte.observacao ? { xObs: text(cte.observacao, 2000) } : undefined,
        emit: {
          ...documentElement(issuer.cnpj),
          IE: issuer.ie,
          xNome: text(issuer.nome),
          xFant: text(issuer.fantasia),
          enderEmit: issuerAddress(issuer),
          CRT: crtOf(issuer.regime),
        },
        rem: party(cte.remetente, "enderReme"),
        exped: party(cte.expedidor, "enderExped"),
        receb: party(cte.recebedor, "enderReceb"),
        dest: party(cte.destinatario, "enderDest"),
        vPrest: {
          vTPrest: fixed(cte.valorPrestacao),
          vRec: fixed(cte.valorReceber),
          Comp: componentesPrestacao.map(({ tipo, nome, valor }) => ({
            xNome: text(componentName(tipo, nome), 15),
            vComp: fixed(valor),
          })),
        },
        imp: { ICMS: icms(cte, issuer), vTotTrib: optional(cte.valorTributos), ...reform(cte, issuer) },
        infCTeNorm:
          cte.tipoCte === COMPLEMENT
            ? undefined
            : {
                infCarga: { vCarga: fixed(cte.valorCarga), proPred: text(cte.produtoPredominante), infQ: weights(cte) },
                infDoc: notes.length ? { infNFe: notes.map((key) => ({ chave: key })) } : undefined,
                docAnt: earlier.length
                  ? {
                      emiDocAnt: earlier.map(({ carrier, key }) => ({
                        ...documentElement(carrier?.documento),
                        xNome: text(carrier?.nome),
                        idDocAnt: { idDocAntEle: { chCTe: key } },
                      })),
                    }
                  : undefined,
                infModal: { "@versaoModal": CTE.version, rodo: { RNTRC: digits(cte.rntrc) } },
                infCteSub:
                  cte.tipoCte === SUBSTITUTE && replaced
                    ? { chCte: replaced, indAlteraToma: isAnother ? "1" : undefined }
                    : undefined,
              },
        infCteComp: cte.tipoCte === COMPLEMENT ? keysOf(false).map((key) => ({ chCTe: key })) : undefined,
      },
    },
    signer,
  );
}
