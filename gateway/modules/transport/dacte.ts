/** The data of the printed bill of lading (DACTE). */
import type { CteJson, ParteJson } from "#schema/cte/cte_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { formataDinheiro, quantityText } from "../../../src/core/format/numbers.ts";
import { formatCep, formatPhone } from "../../../src/core/format/text.ts";
import {
  foreignIcms,
  normalizaEnum,
  optionsModal,
  optionsTipoCte,
  optionsTipoServico,
  optionsTomadorServico,
  STATE,
  stateOf,
  type NumberOption,
} from "../../../src/modules/transport/shared/ladingCodes.ts";
import type { Context } from "../../core/context.ts";
import { issuerOf, issuerOn, type Issuer } from "../nfe/shared/issuer.ts";
import { readXmlFile } from "../nfe/shared/xmlFiles.ts";
import { partyOfTaker } from "./ladingDocument.ts";

/**
 * Drops empty and undefined parts before joining, so a missing complement leaves no stray comma:
 * "Rua das Flores", "10", undefined, "Centro" gives "Rua das Flores, 10, Centro".
 */
const line = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(", ");
/**
 * `normalizaEnum` first brings the stored value to the form used in the options. There is no
 * fallback: a value that then matches no option throws, so a new code needs its option before it
 * can be printed.
 */
const wordOf = (options: readonly NumberOption[], value: unknown) =>
  options.find((option) => option.value === normalizaEnum(value, options))!.text;

export const companyOf = (company: Issuer) => ({
  nome: company.nome,
  cpfCnpj: company.cnpj,
  ie: company.ie,
  endereco: line(company.endereco, company.numero, company.bairro),
  cidade: `${company.cidade} - ${company.uf}  CEP ${formatCep(company.cep)}`,
  telefone: formatPhone(company.telefone),
});

/**
 * A party that is absent, such as an `expedidor` that nobody filled in, gives empty texts. The
 * city is checked first, as the line would otherwise print "undefined" for it.
 */
const partyData = (party: ParteJson = {}) => ({
  nome: party.nome ?? "",
  documento: party.documento ?? "",
  ie: party.ie ?? "",
  endereco: line(party.endereco, party.numero, party.complemento, party.bairro),
  cidade: party.cidade ? `${party.cidade} - ${party.uf}  CEP ${formatCep(party.cep)}` : "",
  telefone: formatPhone(party.fone),
});

export function dacteData(context: Context, cte: CteJson) {
  const { situacao, tomador = {}, chave = "" } = cte;
  // The XML sent under this key and the company's present data both go into the issuer. Its
  // `regime` and `uf` decide the tax fields below.
  const company = issuerOn(readXmlFile(context.store, context.orgId, "sent", chave), issuerOf(context));
  // Outside the normal regime the rate prints as 0 and the CST as "SN", whatever the lading itself
  // says.
  const isTaxed = company.regime === "NORMAL";
  const money = (value: unknown) => formataDinheiro(value ?? 0);
  // Drafts can be printed too, so missing values get a substitute. `||` makes number 0 print as
  // "sem número", while `??` keeps a series of 0. The payer is taken from the party whose role it
  // has, or else from the name and document typed for it. A normal-regime lading with ICMS owed to
  // another state prints CST "90" even if "00" is stored. Of several corrections only the last one
  // appears.
  return {
    emitente: companyOf(company),
    aviso:
      situacao === STATE.authorised
        ? "EMITIDO EM HOMOLOGAÇÃO - SEM VALOR FISCAL"
        : `CT-E ${(stateOf(situacao)?.label ?? "").toUpperCase()} - SEM VALOR FISCAL`,
    numero: cte.numero || "sem número",
    serie: cte.serie ?? 1,
    chave,
    emissao: formatDatetime(cte.dataEmissao, "DD/MM/YYYY HH:mm"),
    protocolo: cte.protocolo ?? "",
    qrCode: chave ? `https://dfe-portal.svrs.rs.gov.br/cte/qrCode?chCTe=${chave}&tpAmb=2` : "",
    tipo: wordOf(optionsTipoCte, cte.tipoCte),
    servico: wordOf(optionsTipoServico, cte.tipoServico),
    modal: wordOf(optionsModal, cte.modal),
    cfop: line(cte.cfop, cte.naturezaOperacao),
    inicio: line(cte.municipioInicioNome, cte.ufInicio),
    fim: line(cte.municipioFimNome, cte.ufFim),
    remetente: partyData(cte.remetente),
    destinatario: partyData(cte.destinatario),
    expedidor: partyData(cte.expedidor),
    recebedor: partyData(cte.recebedor),
    tomador: {
      papel: wordOf(optionsTomadorServico, tomador.servico),
      ...(({ nome, documento }) => ({ nome, documento }))(
        partyData(partyOfTaker(cte) ?? { nome: tomador.nome, documento: tomador.documento }),
      ),
    },
    produto: cte.produtoPredominante ?? "",
    valorCarga: money(cte.valorCarga),
    peso: `${quantityText(cte.pesoTotal ?? 0)} KG`,
    volumes: quantityText(cte.quantidadeCarga ?? 0),
    componentes: (cte.componentesPrestacao ?? []).map(({ nome, valor }) => ({ nome, valor })),
    total: money(cte.valorPrestacao),
    receber: money(cte.valorReceber),
    base: money(cte.icmsVBc),
    aliquota: (isTaxed && cte.icmsPIcms) || 0,
    icms: money(cte.icmsVIcms),
    cst: isTaxed ? (foreignIcms(cte, company.uf) ? "90" : (cte.icmsCst ?? "")) : "SN",
    documentos: (cte.documentosReferenciados ?? []).map((document) => ({ chave: document.chave })),
    rntrc: cte.rntrc ?? "",
    observacao: cte.observacao ?? "",
    correcao: cte.correcoes?.length
      ? `Correção ${cte.correcoes.at(-1)!.sequencia}: ${cte.correcoes.at(-1)!.correcao}`
      : "",
    cancelamento: cte.cancelamento?.motivo
      ? `Cancelado em ${formatDatetime(cte.cancelamento.dataHora, "DD/MM/YYYY HH:mm")}: ${cte.cancelamento.motivo}`
      : "",
  };
}
