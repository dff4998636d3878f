/** Imports notes of services from their XML, such as those that the company issued with another system. */
import type { NfseJson, TomadorJson } from "#schema/nfse/nfse_pb.js";
import { NfseService, type ImportaXmlRequestJson } from "#schema/nfse/service_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { joinTags } from "../../../src/modules/people/shared/roles.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { noteRest } from "../../core/once.ts";
import { inPortions } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import { allAt, readXml, textAt, type XmlRead } from "../../core/xml.ts";
import { xmlsIn } from "../../core/zip.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { keepXml } from "../nfe/shared/xmlFiles.ts";
import { readNote } from "./reading.ts";
import { takePlace } from "./shared/cancellation.ts";
import { fileKey, takeDecision, xmlOf } from "./shared/emission.ts";
import { keepNote, labelOf, notes, tellAccountant } from "./shared/notes.ts";
import { noteUsedRps } from "./shared/numbers.ts";
import { tellOrders } from "./shared/orders.ts";

/**
 * Takes XML files, alone or packed together, cuts them into single notes and brings each into the
 * records in a transaction of its own. A note either settles one that waits for its answer,
 * updates one with the same access key, is ignored, or is created. Updates fill gaps by a shared
 * idea of empty, in which zero, an empty text and an empty list count as missing but false does
 * not. Links between replaced and replacing notes are made only after all files are through,
 * because the two may arrive in either order.
 */
const isEmpty = (value: unknown) =>
  value === undefined || value === "" || value === 0 || (Array.isArray(value) && !value.length);
/** Completes a record with values from the file, including nested ones; existing values stay. */
function merged<T extends object>(own: T, other: T): T {
  // Works on a copy, so own stays as it was. For example, { total: 0, tomador: { nome: "A" } }
  // completed with { total: 50, tomador: { nome: "B", im: "7" } } gives total 50, nome "A" and im
  // "7". A list with items stays whole and is not merged item by item.
  const result = { ...own } as Record<string, unknown>;
  for (const [name, value] of Object.entries(other)) {
    const known = result[name];
    if (isEmpty(known)) result[name] = value;
    else if (typeof known === "object" && !Array.isArray(known) && value)
      result[name] = merged(known as object, value as object);
  }
  return result as T;
}

function customerId(context: Context, tomador: TomadorJson, mayCreate: boolean): string {
  const document = onlyCpfCnpj(tomador.cpfCnpj);
  const people = context.records(PersonSchema);
  // Without a document nobody is searched for, and the next line then gives an empty id instead of
  // creating a person who could not be found again by document.
  const known = document ? people.first({ match: { cpfCnpj: document } }) : undefined;
  // A customer already on record is linked even when mayCreate is false; the option governs
  // creation alone.
  if (known || !mayCreate || !document) return known?.id ?? "";
  const { endereco = {} } = tomador;
  // Contacts are added only if the file has a phone or an e-mail, so no contact holds just a name.
  return people.create({
    name: tomador.nome,
    cpfCnpj: document,
    status: "PERSON_STATUS_ACTIVE",
    inscricaoMunicipal: tomador.im,
    tags: joinTags(["customer"], []),
    address: [
      {
        id: "1",
        zipCode: endereco.cep,
        address: endereco.logradouro,
        number: endereco.numero,
        neighborhood: endereco.bairro,
        city: endereco.municipio,
        cityCode: endereco.codigoMunicipio,
        state: endereco.uf,
      },
    ],
    ...((tomador.fone || tomador.email) && {
      contacts: [{ id: "1", name: tomador.nome, phone: tomador.fone, email: tomador.email }],
    }),
  }).id!;
}

function withServices(context: Context, note: NfseJson): NfseJson {
  const services = context.records(ServicoSchema);
  return {
    ...note,
    servicos: note.servicos?.map((item) => {
      // Cut before the search, not only before creation. Otherwise a name of 200 characters would
      // never match the service stored under its first 150, and each import would create another.
      const nome = item.servicoNome?.slice(0, 150);
      const known = services.first({ match: { nome } });
      // Used only for a service created here; one found by name keeps its own taxation.
      const tributacao = {
        codigoServicoId: item.codigoTributacaoNacional,
        codigoServicoCodigo: item.codigoServico,
        codigoServicoNome: item.descricaoServico,
        codigoNbs: item.codigoNbs,
      };
      return {
        ...item,
        servicoId: (
          known ?? services.create({ nome, un: "UN", valorUnitario: item.valorUnitario, situacao: "ATIVO", tributacao })
        ).id,
      };
    }),
  };
}

/** Settles a note whose answer from the city hall is missing, if the file is that note. */
function settleWaiting(context: Context, { chaveAcesso = "", ...read }: NfseJson, xml: string): NfseJson | undefined {
  const { numeroRps, serie, dataHoraProcessamento } = read.rps ?? {};
  // The waiting note is looked up by RPS number and series. The situation in the match keeps notes
  // that already have their decision out of reach.
  const match = { "rps.numeroRps": numeroRps, "rps.serie": serie, situacao: "SITUACAO_PROCESSANDO" } as const;
  const waiting = numeroRps ? notes(context).first({ match }) : undefined;
  // Passes the file's contents on as the answer that was awaited. If the file has no processing
  // time, the present moment is used.
  return (
    waiting &&
    takeDecision(context, waiting.id!, {
      answer: {
        numero: read.numero!,
        chave: chaveAcesso,
        codigoVerificacao: read.codigoVerificacao ?? "",
        at: dataHoraProcessamento ?? new Date().toISOString(),
        url: read.urlProvedor ?? "",
        xml,
      },
    })
  );
}

/**
 * New and updated results carry the note, which puts it in the answer and in joinReplaced; an
 * ignored one carries a message instead.
 */
type Result = { kind: "new" | "updated" | "ignored"; note?: NfseJson; message?: string };

/**
 * A file that is no authorised note raises a refusal and counts as an error, while a note that is
 * merely not wanted comes back as ignored.
 */
function take(
  context: Context,
  element: XmlRead,
  xml: string,
  { importaTomador = false, importaServicos = false, modoAtualizacao }: ImportaXmlRequestJson,
): Result {
  // The provider's CNPJ in the DPS comes first, then the CNPJ under emit, and the provider's CPF
  // only if both are blank.
  const issuer = onlyCpfCnpj(
    textAt(element, "DPS.infDPS.prest.CNPJ") || textAt(element, "emit.CNPJ") || textAt(element, "DPS.infDPS.prest.CPF"),
  );
  const read = readNote(context, element);
  if (!read.chaveAcesso || !read.numero) throw invalid("O XML não é de uma NFS-e autorizada no layout nacional.");
  // Checked before the transaction, so another company's note creates no customer, service or file
  // here.
  if (issuer !== issuerOf(context).cnpj)
    return { kind: "ignored", message: `NFS-e ${read.numero}: foi emitida por outra empresa.` };
  return context.transaction(() => {
    // Has to come before the search by access key and the ignore option: the waiting note is found
    // by its RPS, and it is settled even when known notes are to be ignored.
    const settled = settleWaiting(context, read, xml);
    if (settled) return { kind: "updated", note: settled };
    const known = notes(context).first({ match: { chaveAcesso: read.chaveAcesso } });
    // Returns before customerId and withServices run, so an ignored note creates no records along
    // the way.
    if (known && modoAtualizacao === "IMPORTA_XML_MODO_IGNORAR")
      return { kind: "ignored", message: `${labelOf(known)}: já está no sistema.` };
    const own = {
      ...read,
      tomador: read.tomador && { ...read.tomador, id: customerId(context, read.tomador, importaTomador) },
    };
    // Services are matched only if the note is new or has no lines yet; a known note with lines
    // gets none created for it.
    const whole = importaServicos && !known?.servicos?.length ? withServices(context, own) : own;
    if (!known) {
      // The importada mark matters on a later import that replaces: lines and deductions of a
      // marked note may then come from the file, those of other notes stay.
      const note = notes(context).create({ ...whole, importada: true });
      keepXml(context.store, context.orgId, "authorised", fileKey(note), xml);
      noteUsedRps(context, read.serie ?? "", Number(read.rps?.numeroRps));
      tellAccountant(context, {}, note);
      return { kind: "new", note };
    }
    // Keep the note's current state and its own lines, which have more data than the file.
    const { situacao: _1, ...contents } = whole;
    // The order of arguments decides who wins. With a known discount of 10 and 12 in the file,
    // replacing gives 12 and completing keeps 10. If the file has none, replacing keeps 10 too.
    const changed =
      modoAtualizacao === "IMPORTA_XML_MODO_SUBSTITUIR"
        ? {
            ...known,
            ...merged(contents, known),
            ...(!known.importada && { servicos: known.servicos, deducoes: known.deducoes }),
          }
        : merged(known, contents);
    const note = keepNote(context, changed, { version: true });
    // Files are stored by month, which the import may have changed.
    if (!xmlOf(context, note)) keepXml(context.store, context.orgId, "authorised", fileKey(note), xml);
    return { kind: "updated", note };
  });
}

/** Links notes with those that replaced them, which only the newer one names. */
function joinReplaced(context: Context, taken: readonly NfseJson[]): void {
  // The keys go into a quoted list within a condition, such as 'A1','B2', so only letters, digits
  // and underscores may pass. An absent key becomes an empty text, which the pattern also drops.
  const keys = taken.flatMap(({ chaveAcesso = "" }) => (/^\w+$/.test(chaveAcesso) ? chaveAcesso : []));
  if (!keys.length) return;
  // Finds stored notes that name one of the imported notes as replaced. This covers a newer note
  // that was imported before the older one.
  const earlier = notes(context).list({
    conditions: [{ fieldName: "notaSubstituta.chaveNotaSubstituida", operator: "IN", value: `'${keys.join("','")}'` }],
  });
  // The set makes a note found both ways be handled once.
  for (const id of new Set([...taken, ...earlier].map((note) => note.id!))) {
    // Read again, since the notes in hand date from their own import or from before an earlier
    // round of this loop.
    const note = notes(context).get(id);
    const { chaveNotaSubstituida = "" } = note.notaSubstituta ?? {};
    const original =
      note.chaveAcesso && chaveNotaSubstituida
        ? notes(context).first({ match: { chaveAcesso: chaveNotaSubstituida } })
        : undefined;
    // Also skips a note whose original is not on record, as undefined differs from the expected
    // situation. An original that is no longer authorised is left as it is.
    if (original?.situacao !== "SITUACAO_AUTORIZADA") continue;
    context.transaction(() => {
      // The origins of the original pass to the new note only if it has none of its own. The saved
      // result, with its link to the original, is what the next two calls receive.
      const next = keepNote(context, {
        ...note,
        origens: note.origens?.length ? note.origens : original.origens,
        notaSubstituta: {
          ...note.notaSubstituta,
          nfseIdSubstituida: original.id,
          numeroNfseSubstituida: original.numero,
        },
      });
      takePlace(context, next, original);
      tellOrders(context, next);
    });
  }
}

/** Finds all notes in a text in linear time: each search for a closing tag goes on from the last one, and ends for good if one is missing. */
function elementsIn(xml: string): string[] {
  // Accepts a namespace prefix. The space or bracket after the opening name keeps longer names
  // that merely begin with NFSe from matching.
  const [opening, closing] = [/<(?:\w+:)?NFSe[\s>]/g, /<\/(?:\w+:)?NFSe>/g];
  const texts: string[] = [];
  for (let start = opening.exec(xml); start; start = opening.exec(xml)) {
    closing.lastIndex = start.index;
    if (!closing.exec(xml)) break;
    // After a match, lastIndex stands just behind the closing tag, so the cut includes it. The
    // next opening is searched from there.
    texts.push(xml.slice(start.index, closing.lastIndex));
    opening.lastIndex = closing.lastIndex;
  }
  return texts;
}

/** Splits a file with several notes, such as that of a month; each keeps its own text. */
function notesIn(xml: string): { element: XmlRead; text: string }[] {
  const texts = elementsIn(xml);
  // The result is dropped: the call lets an error in reading the XML come up first, before the
  // caller's general message about the layout.
  if (!texts.length) readXml(xml);
  return texts.flatMap((text) => allAt(readXml(text), "NFSe.infNFSe").map((element) => ({ element, text })));
}

rule(NfseService.method.importaXml, async (request, context) => {
  const files = xmlsIn(request.arquivoBase64 ?? "", request.extensao);
  if (!request.arquivoBase64 || !files.length) throw invalid("O arquivo não traz nenhum XML.", "arquivoBase64");
  const result = {
    nfseList: [] as NfseJson[],
    totalImportadas: 0,
    totalErros: 0,
    mensagens: [] as string[],
    totalIgnoradas: 0,
    totalAtualizadas: 0,
  };
  // Ties each kind of Result to its counter, so a new kind needs an entry here.
  const counts = { new: "totalImportadas", updated: "totalAtualizadas", ignored: "totalIgnoradas" } as const;
  // Refund the rate limit: importing known notes again costs little.
  noteRest("again");
  await inPortions(files, ({ name, xml }) => {
    // Counts one error for the file and puts its name before the message, or the message alone if
    // there is no name.
    const fail = (message: string) => {
      result.totalErros++;
      result.mensagens.push([name, message].filter(Boolean).join(": "));
    };
    // A refusal ends its own file but not the import. If the third of five notes is refused, the
    // first two stay imported, the last two are not tried, and one error is counted.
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
  // Waits for all files, since the replaced note may come in a later file than the one that names
  // it.
  joinReplaced(context, result.nfseList);
  return result;
});
