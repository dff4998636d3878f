/** Notes of services from their XML: those that the company issued with another system, or that are here already. */
import type { NfseJson, TomadorJson } from "#schema/nfse/nfse_pb.js";
import { NfseService, type ImportaXmlRequestJson } from "#schema/nfse/service_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { sum } from "../../../src/core/money/money.ts";
import { joinTags } from "../../../src/modules/people/shared/roles.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { noteRest } from "../../core/once.ts";
import { inTurns } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import { allAt, at, numberAt, readXml, textAt, type XmlRead } from "../../core/xml.ts";
import { xmlsIn } from "../../core/zip.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { keepXml } from "../nfe/shared/xmlFiles.ts";
import { cityOf } from "./shared/cityHall.ts";
import { fileKey } from "./shared/emission.ts";
import { keepNote, labelOf, notes } from "./shared/notes.ts";

const moment = (text: string): string | undefined => (text && !Number.isNaN(Date.parse(text)) ? new Date(text).toISOString() : undefined);
/** A day without a time is its midnight in Brasília. */
const dayMoment = (text: string): string | undefined => (/^\d{4}-\d\d-\d\d$/.test(text) ? new Date(`${text}T00:00:00-03:00`).toISOString() : moment(text));

function customerIn(context: Context, party: XmlRead): TomadorJson | undefined {
  const nome = textAt(party, "xNome");
  if (!nome) return undefined;
  // The layout names cities by their code alone.
  const codigoMunicipio = textAt(party, "end.endNac.cMun");
  const city = cityOf(context, codigoMunicipio);
  return {
    nome, cpfCnpj: textAt(party, "CNPJ") || textAt(party, "CPF"), im: textAt(party, "IM"), nif: textAt(party, "NIF"), fone: textAt(party, "fone"), email: textAt(party, "email"), codigoPais: textAt(party, "end.endExt.cPais") || "1058",
    endereco: {
      logradouro: textAt(party, "end.xLgr"), numero: textAt(party, "end.nro"), complemento: textAt(party, "end.xCpl"), bairro: textAt(party, "end.xBairro"), codigoMunicipio, municipio: city?.nome, uf: city?.uf, cep: textAt(party, "end.endNac.CEP"),
    },
  };
}

const assessments: Record<string, NfseJson["regApTribSn"]> = { "1": "REGIME_APURACAO_SN_COMPLETO", "2": "REGIME_APURACAO_SN_ISSQN_FORA", "3": "REGIME_APURACAO_SN_TODOS_FORA" };

/** The note as its XML says it. Amounts are the document's own: nothing is worked out anew. */
function readNote(context: Context, note: XmlRead): NfseJson {
  const declaration = at(note, "DPS.infDPS");
  const value = (path: string) => numberAt(declaration, `valores.${path}`);
  const subtotal = value("vServPrest.vServ");
  const discount = value("vDescCondIncond.vDescIncond");
  const total = sum([subtotal, -discount]);
  const code = textAt(declaration, "serv.cServ.cTribNac");
  const issued = moment(textAt(note, "dhProc") || textAt(declaration, "dhEmi"));
  const iss = numberAt(note, "valores.vISSQN");
  const base = numberAt(note, "valores.vBC");
  const rate = numberAt(note, "valores.pAliqAplic");
  const tomador = customerIn(context, at(declaration, "toma"));
  const chaveAcesso = textAt(note, "@Id").replace(/^NFS/, "");
  const federal = (name: string) => value(`trib.tribFed.${name}`);
  return {
    numero: textAt(note, "nNFSe"),
    chaveAcesso,
    codigoVerificacao: chaveAcesso.slice(-10, -1),
    situacao: "SITUACAO_AUTORIZADA",
    ambiente: textAt(declaration, "tpAmb") === "1" ? "AMBIENTE_PRODUCAO" : "AMBIENTE_HOMOLOGACAO",
    serie: textAt(declaration, "serie"),
    rps: { numeroRps: textAt(declaration, "nDPS"), serie: textAt(declaration, "serie"), dataHoraEnvio: moment(textAt(declaration, "dhEmi")), dataHoraProcessamento: issued },
    dataHoraEmissao: issued,
    dataCompetencia: dayMoment(textAt(declaration, "dCompet")),
    optanteSimplesNacional: textAt(declaration, "prest.regTrib.opSimpNac") === "3",
    regApTribSn: assessments[textAt(declaration, "prest.regTrib.regApTribSN")],
    ...(textAt(declaration, "prest.regTrib.opSimpNac") === "2" && { regimeEspecial: "REGIME_ESPECIAL_MEI" as const }),
    tomador,
    semTomador: !tomador,
    subtotal,
    descontoIncondicional: discount,
    descontoCondicional: value("vDescCondIncond.vDescCond"),
    total,
    servicos: [{
      id: newId(), servicoNome: textAt(declaration, "serv.cServ.xDescServ").slice(0, 300), quantidade: 1, un: "UN", valorUnitario: subtotal, total: subtotal, descontoIncondicional: discount,
      codigoTributacaoNacional: code, codigoServico: code.slice(0, 4), codigoTributacaoMunicipal: textAt(declaration, "serv.cServ.cTribMun"), codigoNbs: textAt(declaration, "serv.cServ.cNBS"),
      descricaoServico: textAt(note, "xTribNac"), impostos: { baseCalculo: base, aliquotaIss: rate, valorIss: iss, valorDeducoes: value("vDedRed.vDR") },
    }],
    impostos: {
      issValor: iss, issBase: base, issAliquota: rate, issReter: textAt(declaration, "valores.trib.tribMun.tpRetISSQN") === "2",
      valorPis: federal("piscofins.vPis"), valorCofins: federal("piscofins.vCofins"), valorInss: federal("vRetCP"), valorIr: federal("vRetIRRF"), valorCsll: federal("vRetCSLL"),
      valorRetido: numberAt(note, "valores.vTotalRet"), valorLiquido: numberAt(note, "valores.vLiq") || total,
    },
    pisCofins: {
      cst: textAt(declaration, "valores.trib.tribFed.piscofins.CST"), baseCalculo: federal("piscofins.vBCPisCofins"), aliquotaPis: federal("piscofins.pAliqPis"), aliquotaCofins: federal("piscofins.pAliqCofins"),
      tipoRetencao: textAt(declaration, "valores.trib.tribFed.piscofins.tpRetPisCofins"),
    },
  };
}

const isEmpty = (value: unknown) => value === undefined || value === "" || value === 0 || (Array.isArray(value) && !value.length);
/** What is here stays; what is missing comes from the file, inside of parts too. */
function merged<T extends object>(own: T, other: T): T {
  const result = { ...own } as Record<string, unknown>;
  for (const [name, value] of Object.entries(other)) {
    const known = result[name];
    if (isEmpty(known)) result[name] = value;
    else if (typeof known === "object" && !Array.isArray(known) && value) result[name] = merged(known as object, value as object);
  }
  return result as T;
}

function customerId(context: Context, tomador: TomadorJson, mayCreate: boolean): string {
  const document = onlyCpfCnpj(tomador.cpfCnpj);
  const people = context.records(PersonSchema);
  const known = document ? people.first({ match: { cpfCnpj: document } }) : undefined;
  if (known || !mayCreate || !document) return known?.id ?? "";
  const { endereco = {} } = tomador;
  return people.create({
    name: tomador.nome, cpfCnpj: document, status: "PERSON_STATUS_ACTIVE", inscricaoMunicipal: tomador.im, tags: joinTags(["customer"], []),
    address: [{
      id: "1", zipCode: endereco.cep, address: endereco.logradouro, number: endereco.numero, neighborhood: endereco.bairro, city: endereco.municipio, cityCode: endereco.codigoMunicipio, state: endereco.uf,
    }],
    ...((tomador.fone || tomador.email) && { contacts: [{ id: "1", name: tomador.nome, phone: tomador.fone, email: tomador.email }] }),
  }).id!;
}

function withServices(context: Context, note: NfseJson): NfseJson {
  const services = context.records(ServicoSchema);
  return {
    ...note,
    servicos: note.servicos?.map((item) => {
      const nome = item.servicoNome?.slice(0, 150);
      const known = services.first({ match: { nome } });
      const tributacao = { codigoServicoId: item.codigoTributacaoNacional, codigoServicoCodigo: item.codigoServico, codigoServicoNome: item.descricaoServico, codigoNbs: item.codigoNbs };
      return { ...item, servicoId: (known ?? services.create({ nome, un: "UN", valorUnitario: item.valorUnitario, situacao: "ATIVO", tributacao })).id };
    }),
  };
}

type Result = { kind: "new" | "updated" | "ignored"; note?: NfseJson; message?: string };

function take(context: Context, element: XmlRead, xml: string, { importaTomador = false, importaServicos = false, modoAtualizacao }: ImportaXmlRequestJson): Result {
  const issuer = onlyCpfCnpj(textAt(element, "DPS.infDPS.prest.CNPJ") || textAt(element, "emit.CNPJ") || textAt(element, "DPS.infDPS.prest.CPF"));
  const read = readNote(context, element);
  if (!read.chaveAcesso || !read.numero) throw invalid("O XML não é de uma NFS-e autorizada no layout nacional.");
  if (issuer !== issuerOf(context).cnpj) return { kind: "ignored", message: `NFS-e ${read.numero}: foi emitida por outra empresa.` };
  return context.transaction(() => {
    const known = notes(context).first({ match: { chaveAcesso: read.chaveAcesso } });
    if (known && modoAtualizacao === "IMPORTA_XML_MODO_IGNORAR") return { kind: "ignored", message: `${labelOf(known)}: já está no sistema.` };
    const own = { ...read, tomador: read.tomador && { ...read.tomador, id: customerId(context, read.tomador, importaTomador) } };
    const whole = importaServicos && !known?.servicos?.length ? withServices(context, own) : own;
    if (!known) {
      const note = notes(context).create({ ...whole, importada: true });
      keepXml(context.store, context.orgId, "authorised", fileKey(note), xml);
      return { kind: "new", note };
    }
    // What the city hall has decided since, and the lines with which the note was made here, are more than the file knows.
    const { situacao: _1, ...contents } = whole;
    const changed = modoAtualizacao === "IMPORTA_XML_MODO_SUBSTITUIR" ? { ...known, ...contents, servicos: known.importada ? contents.servicos : known.servicos } : merged(known, contents);
    return { kind: "updated", note: keepNote(context, changed, { version: true }) };
  });
}

/** A file may hold several notes, as a month in one file does; each keeps its own text. */
function notesIn(xml: string): { element: XmlRead; text: string }[] {
  const texts = xml.match(/<(?:\w+:)?NFSe[\s>][\s\S]*?<\/(?:\w+:)?NFSe>/g) ?? [];
  if (!texts.length) readXml(xml);
  return texts.flatMap((text) => allAt(readXml(text), "NFSe.infNFSe").map((element) => ({ element, text })));
}

rule(NfseService.method.importaXml, async (request, context) => {
  const files = xmlsIn(request.arquivoBase64 ?? "", request.extensao);
  if (!request.arquivoBase64 || !files.length) throw invalid("O arquivo não traz nenhum XML.", "arquivoBase64");
  const result = { nfseList: [] as NfseJson[], totalImportadas: 0, totalErros: 0, mensagens: [] as string[], totalIgnoradas: 0, totalAtualizadas: 0 };
  const counts = { new: "totalImportadas", updated: "totalAtualizadas", ignored: "totalIgnoradas" } as const;
  // Those that are there already are found again.
  noteRest("again");
  await inTurns(files, ({ name, xml }) => {
    const fail = (message: string) => {
      result.totalErros++;
      result.mensagens.push([name, message].filter(Boolean).join(": "));
    };
    try {
      const found = notesIn(xml);
      if (!found.length) return fail("O XML não é de uma NFS-e no layout nacional.");
      for (const { element, text } of found) {
        const { kind, note, message } = take(context, element, text, request);
        result[counts[kind]]++;
        if (note) result.nfseList.push(note);
        if (message) result.mensagens.push(message);
      }
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      fail(error.message);
    }
  });
  return result;
});
