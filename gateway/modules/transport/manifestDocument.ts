/** Writes a manifest as XML in the official layout. */
import { createSign } from "node:crypto";
import type { TomadorJson } from "#schema/cte/cte_pb.js";
import type {
  MdfeJson,
  PagamentoJson,
  ProprietarioJson,
  SeguroJson,
  UnidadeTransporteJson,
} from "#schema/mdfe/mdfe_pb.js";
import { toDayText } from "../../../src/core/format/dates.ts";
import { onlyCpfCnpj, onlyNumber } from "../../../src/core/format/text.ts";
import { CONTINGENCY_EMISSION, OTHER_COMPONENT } from "../../../src/modules/transport/shared/manifestCodes.ts";
import {
  carrierOf,
  documentsOf,
  isHired,
  isPaidFor,
  ownerOf,
} from "../../../src/modules/transport/shared/authorityRules.ts";
import { localTime, writeXml, type XmlObject } from "../../core/xml.ts";
import type { Issuer } from "../nfe/shared/issuer.ts";
import { documentElement, registrationOf } from "../nfe/shared/anyDocument.ts";
import type { Signer } from "../settings/shared/certificate.ts";
import { digits, ENVIRONMENT, fixed, issuerAddress, optional, PROGRAM, signedDocument, text } from "./layout.ts";

/**
 * The same namespace and version go into the signed document, its events and the protocol wrapper,
 * so all of them follow one layout version. signedManifest also writes the version as the road
 * part's own version.
 */
export const MDFE = {
  name: "mdfe",
  short: "MDFe",
  namespace: "http://www.portalfiscal.inf.br/mdfe",
  version: "3.00",
} as const;

/**
 * Only the case changes: hyphens or spaces in a typed plate stay in the result.
 */
const plate = (value = "") => value.toUpperCase();
/**
 * Zero, a missing value and anything that isn't a number all give undefined, so a count or weight
 * of 0 is never written as "0". The number isn't rounded: 7500 gives "7500", and 7.5 gives "7.5".
 */
const whole = (value?: number) => (Number(value ?? 0) ? String(value) : undefined);
/**
 * Pads to two characters: 5 becomes "05", and "05" stays as it is. A missing value would become
 * "00", so the caller must put its default in first.
 */
const two = (value: unknown) => String(value ?? "").padStart(2, "0");

/**
 * Fills shorter numbers with zeros on the left up to 11 digits: "123456789" becomes "00123456789".
 * When digits gives undefined, the result stays undefined instead of turning into eleven zeros.
 */
const renavam = (value?: string) => digits(value)?.padStart(11, "0");

/**
 * Describes the owner of a tractor or trailer, but only if isHired, given the issuer's CNPJ, says
 * the vehicle is hired. For other vehicles the result is undefined, whatever owner data the record
 * holds.
 */
const owner = (hired: ProprietarioJson, issuer: Issuer): XmlObject | undefined => {
  if (!isHired(hired, issuer.cnpj)) return undefined;
  const { nome, cnpj, ie, uf, rntrc, tracaoProprietarioTipo = 0 } = hired;
  // The state is tied to the registration: without a registration, UF is left undefined too, even
  // if the record has one.
  const registration = registrationOf(ie);
  return {
    ...documentElement(cnpj),
    RNTRC: digits(rntrc),
    xNome: text(nome),
    IE: registration,
    UF: registration ? uf : undefined,
    tpProp: String(tracaoProprietarioTipo),
  };
};

/**
 * Builds the payment block from the record. The bank details come from the first source that is
 * filled: the PIX key, then the bank number with its branch, then the CNPJ of the payment
 * institution. A bank typed as "1" becomes "001". A component's description is passed on only for
 * the type OTHER_COMPONENT.
 */
function payment({ responsavelPagamentoNome, responsavelPagamentoCpfCnpj, ...paid }: PagamentoJson = {}):
  XmlObject | undefined {
  // The payer's name decides whether there is a block at all: without it, components, contract
  // value and instalments are ignored.
  if (!responsavelPagamentoNome) return undefined;
  // Only the form "1" carries an advance and instalments. For other forms both stay out, even if
  // the record still holds them. Instalments are numbered by their position in the list, so the
  // first is "001" and the twelfth "012".
  const isLater = paid.formaPagamento === "1";
  return {
    xNome: text(responsavelPagamentoNome),
    ...documentElement(responsavelPagamentoCpfCnpj),
    Comp: (paid.componentesPagamento ?? []).map(({ tipo, valor, descricaoOutros }) => ({
      tpComp: tipo,
      vComp: fixed(valor),
      xComp: tipo === OTHER_COMPONENT ? text(descricaoOutros) : undefined,
    })),
    vContrato: fixed(paid.valorContrato),
    indPag: paid.formaPagamento,
    vAdiant: isLater ? optional(paid.valorAdiantamento) : undefined,
    infPrazo: isLater
      ? (paid.parcelamentos ?? []).map((part, index) => ({
          nParcela: String(index + 1).padStart(3, "0"),
          dVenc: toDayText(part.dataVencimento),
          vParcela: fixed(part.valorParcela),
        }))
      : undefined,
    infBanc: paid.chavePix
      ? { PIX: text(paid.chavePix) }
      : paid.numeroBanco
        ? { codBanco: text(paid.numeroBanco, 5)?.padStart(3, "0"), codAgencia: text(paid.numeroAgencia, 10) }
        : { CNPJIPEF: onlyCpfCnpj(paid.cnpjInstituicaoPagamentoEletronico) || undefined },
  };
}

/**
 * Builds the road part: registration and payment, tractor with drivers, then trailers. The hiring
 * party is named only if isPaidFor agrees, and comes from the first source available: the
 * customers passed in, the payer of the freight, or the issuer's own CNPJ. A trailer without a
 * state takes that of the tractor.
 */
function road(mdfe: MdfeJson, issuer: Issuer, customers: readonly TomadorJson[]): XmlObject {
  const { rodoviario = {}, rodoviarioReboques = [], condutores = [], pagamento } = mdfe;
  const rntrc = digits(rodoviario.rntrc);
  return {
    infANTT: {
      RNTRC: rntrc,
      infCIOT: rodoviario.ciot
        ? { CIOT: digits(rodoviario.ciot), ...documentElement(rodoviario.ciotCpfCnpj) }
        : undefined,
      infContratante: !isPaidFor(mdfe, issuer.cnpj)
        ? undefined
        : customers.length
          ? customers.map(({ nome, documento }) => ({ xNome: text(nome), ...documentElement(documento) }))
          : pagamento?.responsavelPagamentoNome
            ? {
                xNome: text(pagamento.responsavelPagamentoNome),
                ...documentElement(pagamento.responsavelPagamentoCpfCnpj),
              }
            : documentElement(issuer.cnpj),
      infPag: payment(pagamento),
    },
    veicTracao: {
      cInt: text(rodoviario.tracaoCodInternoVeiculo, 10),
      placa: plate(rodoviario.tracaoPlaca),
      RENAVAM: renavam(rodoviario.tracaoRenavam),
      tara: whole(rodoviario.tracaoTara),
      capKG: whole(rodoviario.tracaoCapacidadeKg),
      capM3: whole(rodoviario.tracaoCapacidadeM3),
      prop: owner(ownerOf(rodoviario), issuer),
      condutor: condutores.map(({ nome, cpf }) => ({ xNome: text(nome), CPF: onlyNumber(cpf) })),
      tpRod: rodoviario.tracaoTipoRodado,
      tpCar: rodoviario.tracaoTipoCarroceria,
      UF: rodoviario.tracaoUf,
    },
    veicReboque: rodoviarioReboques.map((trailer) => ({
      cInt: text(trailer.tracaoCodInternoVeiculo, 10),
      placa: plate(trailer.tracaoPlaca),
      RENAVAM: renavam(trailer.tracaoRenavam),
      tara: whole(trailer.tracaoTara),
      capKG: whole(trailer.tracaoCapacidadeKg),
      capM3: whole(trailer.tracaoCapacidadeM3),
      prop: owner(trailer.proprietario ?? {}, issuer),
      tpCar: trailer.tracaoTipoCarroceria,
      UF: trailer.tracaoUf || rodoviario.tracaoUf,
    })),
    codAgPorto: text(rodoviario.codigoAgendamentoPorto, 16),
  };
}

/** The id of a transport unit with letters and digits only. */
const unitId = (typed = "") => typed.toUpperCase().replace(/[^A-Z0-9]/g, "");
/**
 * Units and the loads inside them get their ids through unitId, so "abcd-123.4" becomes
 * "ABCD1234". A document without units gives an empty list, because the parameter and the inner
 * lists have defaults.
 */
const units = (list: readonly UnidadeTransporteJson[] = []): XmlObject[] =>
  list.map((unit) => ({
    tpUnidTransp: unit.tipo,
    idUnidTransp: unitId(unit.idUnidade),
    infUnidCarga: (unit.unidadesCarga ?? []).map((load) => ({
      tpUnidCarga: load.tipo,
      idUnidCarga: unitId(load.idUnidade),
      qtdRat: optional(load.pesoBruto),
    })),
  }));

/**
 * Turns the policy into its XML block. If the record doesn't say who is responsible, type "1" and
 * the issuer's CNPJ are used.
 */
function insurance(
  { responsavelTipo, responsavelCnpj, ...seguro }: SeguroJson = {},
  issuer: Issuer,
): XmlObject | undefined {
  // The insurer's name decides: without it the policy number and endorsements are dropped as well.
  // Endorsements are one typed text, split at commas, semicolons and spaces, so "123; 456,789"
  // gives three entries. The filter removes the empty piece that a separator at the end leaves
  // behind.
  if (!seguro.seguradora) return undefined;
  return {
    infResp: { respSeg: responsavelTipo || "1", ...documentElement(responsavelCnpj || issuer.cnpj) },
    infSeg: { xSeg: text(seguro.seguradora, 30), CNPJ: onlyCpfCnpj(seguro.seguradoraCnpj) },
    nApol: text(seguro.numApolice, 20),
    nAver: (seguro.averbacoes ?? "")
      .split(/[,;\s]+/)
      .filter(Boolean)
      .map((number) => text(number, 40)),
  };
}

/**
 * The address must end in a complete parameter, because signedManifest puts the "&sign=" part of a
 * contingency manifest straight after it.
 */
export const qrCodeOf = (chave: string): string =>
  `https://dfe-portal.svrs.rs.gov.br/mdfe/qrCode?chMDFe=${chave}&tpAmb=${ENVIRONMENT}`;

/** Whoever stops a vehicle in contingency can't ask the authority yet: the key's signature proves whose manifest it is. */
const signatureOfKey = ({ chave = "", formaEmissao }: MdfeJson, { key }: Signer): string =>
  formaEmissao === CONTINGENCY_EMISSION
    ? `&sign=${createSign("RSA-SHA1").update(chave, "utf8").sign(key, "base64")}`
    : "";

/** The signed XML. The record must have its number, series, key and time of issue. `customers` have hired the company. */
export function signedManifest(
  mdfe: MdfeJson,
  issuer: Issuer,
  signer: Signer,
  customers: readonly TomadorJson[],
): string {
  const { chave = "", produtoPredominante: product = {}, carregamentos = [], descarregamentos = [] } = mdfe;
  // The notes and ladings of the manifest are gathered here once, for the totals and for the test
  // below. The lists under each unloading city are read from the record itself.
  const { nfes, ctes } = documentsOf(mdfe);
  // The loading and unloading postcodes are written only when the manifest carries exactly one
  // document and both are known. One note and no lading give 1 and qualify; one of each gives 2
  // and doesn't.
  const isOne = nfes.length + ctes.length === 1;
  // State, random code and check digit are cut from the 44-digit key: characters 1 to 2, 36 to 43
  // and 44. They therefore can't differ from the key in the id and the QR code. A product barcode
  // is kept only with 8, 12, 13 or 14 digits, and a missing product name becomes "DIVERSOS".
  return signedDocument(
    {
      name: "MDFe",
      part: "infMDFe",
      namespace: MDFE.namespace,
      version: MDFE.version,
      id: `MDFe${chave}`,
      supplement: writeXml("infMDFeSupl", { qrCodMDFe: qrCodeOf(chave) + signatureOfKey(mdfe, signer) }),
      content: {
        ide: {
          cUF: chave.slice(0, 2),
          tpAmb: ENVIRONMENT,
          tpEmit: String(mdfe.tipoEmitente),
          tpTransp: whole(carrierOf(mdfe, issuer.cnpj)),
          mod: "58",
          serie: mdfe.serie,
          nMDF: mdfe.numero,
          cMDF: chave.slice(35, 43),
          cDV: chave.slice(43),
          modal: String(mdfe.modalidade || 1),
          dhEmi: localTime(mdfe.dataHoraEmissao!),
          tpEmis: mdfe.formaEmissao || "1",
          procEmi: "0",
          verProc: PROGRAM,
          UFIni: mdfe.ufCarregamento,
          UFFim: mdfe.ufDescarregamento,
          infMunCarrega: carregamentos.map(({ municipio, municipioCodigo }) => ({
            cMunCarrega: municipioCodigo,
            xMunCarrega: text(municipio),
          })),
          infPercurso: (mdfe.percursos ?? []).map(({ uf }) => ({ UFPer: uf })),
        },
        emit: {
          ...documentElement(issuer.cnpj),
          IE: issuer.ie,
          xNome: text(issuer.nome),
          xFant: text(issuer.fantasia),
          enderEmit: issuerAddress(issuer),
        },
        infModal: { "@versaoModal": MDFE.version, rodo: road(mdfe, issuer, customers) },
        infDoc: {
          infMunDescarga: descarregamentos.map((place) => ({
            cMunDescarga: place.municipioCodigo,
            xMunDescarga: text(place.municipio),
            infCTe: (place.ctes ?? []).map((document) => ({
              chCTe: document.chave,
              infUnidTransp: units(document.unidadesTransporte),
            })),
            infNFe: (place.nfes ?? []).map((document) => ({
              chNFe: document.chave,
              infUnidTransp: units(document.unidadesTransporte),
            })),
          })),
        },
        seg: insurance(mdfe.seguro, issuer),
        prodPred: {
          tpCarga: two(product.tipoCarga || "05"),
          xProd: text(product.nome, 120) ?? "DIVERSOS",
          cEAN: /^(\d{8}|\d{12,14})$/.exec(digits(product.cean) ?? "")?.[0],
          NCM: product.ncm,
          infLotacao:
            isOne && product.cepCarrega && product.cepDescarrega
              ? {
                  infLocalCarrega: { CEP: product.cepCarrega },
                  infLocalDescarrega: { CEP: product.cepDescarrega },
                }
              : undefined,
        },
        tot: {
          qCTe: whole(ctes.length),
          qNFe: whole(nfes.length),
          vCarga: fixed(mdfe.valorCarga),
          cUnid: mdfe.codigoUnidade,
          qCarga: fixed(mdfe.pesoBrutoTotal, 4),
        },
        infAdic: { infAdFisco: text(mdfe.infAdicionalFisco, 2000), infCpl: text(mdfe.infAdicionalContibuinte, 5000) },
      },
    },
    signer,
  );
}
