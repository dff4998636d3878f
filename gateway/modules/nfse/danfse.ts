/** Data for the printed form of a note of services. */
import type { NfseJson } from "#schema/nfse/nfse_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { formatCep, formatPhone } from "../../../src/core/format/text.ts";
import { noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { isIssNoSimples, isMei, isOutsideIss, withholdsPisCofins } from "../../../src/modules/nfse/shared/rules.ts";
import { situationLabel } from "../../../src/modules/nfse/shared/situations.ts";
import { nomeArquivoPorChave } from "../../../src/modules/reports/shared/fileNames.ts";
import type { Context } from "../../core/context.ts";
import { at, readXml, textAt } from "../../core/xml.ts";
import { issuerOf, type Issuer } from "../nfe/shared/issuer.ts";
import { makeReportFile, type ReportFile } from "../reports/shared/files.ts";
import { findReport } from "../reports/shared/store.ts";
import { cityOf } from "./shared/cityHall.ts";
import { xmlOf } from "./shared/emission.ts";

const line = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(", ");
const WORTHLESS = "SEM VALIDADE JURÍDICA";

/** Text on where the ISS is paid, in the words of the law. */
function issText(note: NfseJson): string {
  if (isOutsideIss(note)) return "Operação sem ISS";
  if (isMei(note)) return "Recolhido pelo MEI em valor fixo";
  if (isIssNoSimples(note)) return "Recolhido no Simples Nacional";
  if (note.naturezaOperacao === "NATUREZA_OPERACAO_ISENCAO") return "Isento";
  if (note.naturezaOperacao === "NATUREZA_OPERACAO_IMUNE") return "Imune";
  if (note.localPrestacao?.exterior) return "Exportação de serviço";
  return note.impostos?.issReter ? "Retido pelo tomador" : "A recolher pelo prestador";
}

/** The company as the authorised note names it, which keeps the address of its day. */
function providerOf(context: Context, note: NfseJson): Issuer {
  const issuer = issuerOf(context);
  const xml = xmlOf(context, note);
  const party = xml ? at(readXml(xml), "NFSe.infNFSe.emit") : undefined;
  const place = at(party, "enderNac");
  if (!place) return issuer;
  return {
    ...issuer,
    nome: textAt(party, "xNome"),
    endereco: textAt(place, "xLgr"),
    numero: textAt(place, "nro"),
    bairro: textAt(place, "xBairro"),
    cidade: cityOf(context, textAt(place, "cMun"))?.nome ?? "",
    uf: textAt(place, "UF"),
    cep: textAt(place, "CEP"),
  };
}

function danfseData(context: Context, note: NfseJson) {
  const company = providerOf(context, note);
  const { tomador = {}, servicos = [], impostos = {}, situacao, rps = {} } = note;
  const { endereco = {} } = tomador;
  const [first = {}] = servicos;
  const money = (value: unknown) => formataDinheiro(value ?? 0);
  const withheld = withholdsPisCofins(note.pisCofins?.tipoRetencao) ? "retido" : "";
  return {
    numero: note.numero || "sem número",
    rps: rps.numeroRps ? `${rps.numeroRps}, série ${rps.serie}` : "",
    chave: note.chaveAcesso ?? "",
    codigoVerificacao: note.codigoVerificacao ?? "",
    qrCode: note.urlProvedor ?? "",
    aviso: situacao === "SITUACAO_AUTORIZADA" ? WORTHLESS : `NOTA ${situationLabel(situacao)} - ${WORTHLESS}`,
    competencia: formatDatetime(note.dataCompetencia, "DD/MM/YYYY"),
    emissao: formatDatetime(note.dataHoraEmissao, "DD/MM/YYYY HH:mm"),
    prestador: {
      nome: company.nome,
      cpfCnpj: company.cnpj,
      im: company.im,
      endereco: line(company.endereco, company.numero, company.bairro),
      cidade: `${company.cidade} - ${company.uf}  CEP ${formatCep(company.cep)}`,
      telefone: formatPhone(company.telefone),
    },
    tomador: {
      nome: note.semTomador ? "TOMADOR NÃO IDENTIFICADO" : tomador.nome,
      cpfCnpj: tomador.cpfCnpj,
      im: tomador.im,
      email: tomador.email,
      telefone: formatPhone(tomador.fone),
      endereco: line(endereco.logradouro, endereco.numero, endereco.complemento, endereco.bairro),
      cidade: endereco.municipio ? `${endereco.municipio} - ${endereco.uf}  CEP ${formatCep(endereco.cep)}` : "",
    },
    codigoNacional: first.codigoTributacaoNacional,
    codigoNbs: first.codigoNbs,
    descricaoCodigo: first.descricaoServico,
    local: note.localPrestacao?.cidade || company.cidade,
    incidencia: note.municipioIncidencia?.nomeMunicipio ?? "",
    servicos: servicos.map((item) => ({ ...item, nome: [item.servicoNome, item.obs].filter(Boolean).join("\n") })),
    subtotal: money(note.subtotal),
    desconto: money(note.descontoIncondicional),
    total: money(note.total),
    base: money(impostos.issBase),
    aliquota: impostos.issAliquota ?? 0,
    iss: money(impostos.issValor),
    issTexto: issText(note),
    pis: money(impostos.valorPis),
    cofins: money(impostos.valorCofins),
    pisCofins: withheld,
    inss: money(impostos.valorInss),
    ir: money(impostos.valorIr),
    csll: money(impostos.valorCsll),
    ibs: money(impostos.valorIbs),
    cbs: money(impostos.valorCbs),
    retido: money(impostos.valorRetido),
    condicional: money(note.descontoCondicional),
    liquido: money(impostos.valorLiquido),
    substitui: note.notaSubstituta?.eSubstituidora
      ? `Substitui a NFS-e ${note.notaSubstituta.numeroNfseSubstituida}: ${note.notaSubstituta.motivoSubstituicao}`
      : "",
    substituida: note.notaSubstituida?.numeroNfseSubstituta
      ? `Substituída pela NFS-e ${note.notaSubstituida.numeroNfseSubstituta}`
      : "",
    cancelamento: note.cancelamento?.motivo
      ? `Cancelada em ${formatDatetime(note.cancelamento.dataHora, "DD/MM/YYYY HH:mm")}: ${note.cancelamento.motivo}`
      : "",
    obs: note.obs ?? "",
  };
}

/** Data for the report viewer, one note after the other. */
export const printed = (context: Context, list: readonly NfseJson[]) => ({
  notas: list.map((note, index) => ({ ...danfseData(context, note), outra: index > 0 })),
});

export const danfseName = ({ chaveAcesso, numero }: NfseJson): string =>
  nomeArquivoPorChave(chaveAcesso, noteKinds.nfse.file) || `NFSe ${numero || "rascunho"}`;

export const danfsePdf = (context: Context, note: NfseJson): Promise<ReportFile> =>
  makeReportFile(context, {
    report: findReport(context, { modulo: noteKinds.nfse.report }),
    data: printed(context, [note]),
    format: "REPORT_FORMAT_PDF",
    name: danfseName(note),
  });
