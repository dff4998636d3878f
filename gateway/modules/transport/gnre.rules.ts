/** The register of payment guides for taxes of other states (GNRE). */
import { ConfigUfSchema, GnreSchema, GnreService, type ConfigUfJson, type GnreJson } from "#schema/gnre/gnre_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { UtilsMixing } from "../../../src/core/format/options.ts";
import { openLink } from "../../core/access/links.ts";
import { Content } from "../../core/content.ts";
import type { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { invalid } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { keepReadOnly } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { path, rule } from "../../core/rules.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { makeReportFile, reportAnswer } from "../reports/shared/files.ts";
import { findReport } from "../reports/shared/store.ts";
import { gnrePortal } from "./gnrePortal.ts";
import {
  completed,
  demandOpen,
  documentText,
  followUp,
  GUIDE_LINK,
  guideFromNotes,
  guides,
  issueGuide,
  keepGuide,
  messageOf,
  shownGuide,
  taxpayerOf,
} from "./guides.ts";

const { method } = GnreService;
/**
 * Must equal the modulo of the sheet in gnre.reports.ts; the print call and the public link both
 * find it by this name.
 */
const PRINT = "gnre_impressao_guia";

/** Leave out the XML of the portal, which only the single guide has. */
rule(method.list, ({ filter = {} }, context) => ({
  gnreList: guides(context)
    .list(filter)
    .map((guide) => ({ ...shownGuide(context, guide), xmlEnvio: "", xmlRetorno: "" })),
  total: guides(context).count(filter),
}));
rule(method.get, ({ id = "" }, context) => ({ gnre: shownGuide(context, guides(context).get(id)) }));

// Stores a guide typed by hand. Nothing goes to the portal until it is issued.
rule(method.create, ({ gnre }, context) => {
  if (!gnre) throw invalid("A chamada não traz a guia.", "gnre");
  // The caller's id is dropped, so a new guide can't name its own record. No stored guide exists
  // yet to hand over for the read-only fields, hence undefined.
  const { id: _, ...own } = keepReadOnly(GnreSchema, gnre as JsonObject, undefined) as GnreJson;
  // The taxpayer sent counts only with a CPF or CNPJ. Without one the company itself takes its
  // place entirely; a name sent alone is not merged in.
  const contribuinteEmitente = own.contribuinteEmitente?.cpfCnpj
    ? own.contribuinteEmitente
    : taxpayerOf(issuerOf(context));
  // The situation is set last, so a guide starts as typed whatever the caller sent.
  return { gnre: guides(context).create(completed({ ...own, contribuinteEmitente, situacao: "SITUACAO_DIGITADA" })) };
});
rule(method.update, ({ id, gnre = {}, updateMask }, context) => ({
  gnre: context.transaction(() => {
    // Reading, checking and writing share one transaction, so the guide can't be issued between
    // the check and the write. The id may come beside the guide or inside it.
    const stored = guides(context).get(id || gnre.id || "");
    // Must come before the change: an issued guide is refused here, since its barcode was made
    // from the stored values.
    demandOpen(stored);
    // The stored id is put back last, so nothing in the change can move the guide to another
    // record.
    return keepGuide(context, { ...completed(changed(GnreSchema, stored, gnre, updateMask)), id: stored.id });
  }),
}));
rule(method.delete, ({ id = "", hard }, context) =>
  context.transaction(() => {
    // Uses find, where the update uses get, because a guide that is not there counts as deleted: a
    // repeated call succeeds.
    const guide = guides(context).find(id);
    if (!guide) return { success: true };
    // The same guard as for changes, in the same transaction as the removal.
    demandOpen(guide);
    guides(context).delete(id, hard);
    return { success: true };
  }),
);

// --- Calls to the portal

rule(method.emitir, async ({ id = "" }, context) => {
  // A refusal by the portal does not throw. It comes back as a guide in SITUACAO_REJEITADA, and
  // messageOf words it for the answer.
  const gnre = await issueGuide(context, id);
  // After a refusal, load the state's rules again: they may have changed, and the form needs them for the correction.
  if (gnre.situacao === "SITUACAO_REJEITADA") await configOf(context, gnre.ufFavorecida!, true).catch(() => undefined);
  return { gnre, mensagem: messageOf(gnre) };
});
rule(method.consultaRecibo, async ({ id = "" }, context) => {
  try {
    const gnre = await followUp(context, id);
    return { gnre, mensagem: messageOf(gnre) };
  } catch (error) {
    // Silence of the portal is no error for the caller, who gets the guide as it now stands with
    // its message. Other errors pass through.
    if (!(error instanceof NoAnswer)) throw error;
    const gnre = guides(context).get(id);
    return { gnre, mensagem: messageOf(gnre) };
  }
});

/**
 * One day in milliseconds: 24 × 60 × 60 × 1000.
 */
const DAY = 86_400_000;

/** The fields that a state requires. They are cached for a day, and longer if the portal does not answer. */
async function configOf(context: Context, uf: string, isFresh = false): Promise<ConfigUfJson> {
  // Checked before the store or the portal is touched. The comparison is exact, which is why the
  // configUf rule turns the letters into capitals first.
  if (!UtilsMixing.stateBr.some(({ value }) => value === uf)) throw invalid("Escolha a UF favorecida.", "uf");
  const configs = context.records(ConfigUfSchema);
  // The state's code is itself the id of the record, so there is one configuration for each state.
  const known = configs.find(uf);
  // A record without a readable date gives NaN, and the comparison is then false, so the portal is
  // asked again. One that is 90,000,000 ms old is past the limit of 86,400,000 as well.
  if (known && !isFresh && Date.now() - Date.parse(known.atualizadoEm ?? "") < DAY) return known;
  try {
    const { answer } = await gnrePortal.ask(context, `configuração ${uf}`, { kind: "config", uf });
    // This error is no NoAnswer, so the catch below passes it on: an answer without configuration
    // is not covered up with the cached one.
    if (!answer?.config)
      throw invalid("O Portal GNRE não informou a configuração desta UF. Tente de novo em alguns minutos.");
    const { config } = answer;
    // Looks the record up again instead of trusting known, because another call may have created
    // it while this one waited for the portal.
    return context.transaction(() =>
      configs.find(uf) ? configs.update(uf, { ...config, id: uf }, { version: false }) : configs.create(config, uf),
    );
  } catch (error) {
    if (!(error instanceof NoAnswer)) throw error;
    // Old rules are better than none, and this holds for a forced reload too.
    if (known) return known;
    throw invalid("O Portal GNRE não respondeu. Tente de novo em alguns minutos.");
  }
}
rule(method.configUf, async ({ uf = "", atualiza }, context) => ({
  config: await configOf(context, uf.toUpperCase(), atualiza),
}));

rule(method.geraDeNfe, async ({ nfeIds = [] }, context) => {
  // An empty choice is refused here, before guideFromNotes has to find a state for it.
  if (!nfeIds.length) throw invalid("Escolha ao menos uma NF-e.", "nfeIds");
  const gnre = guideFromNotes(context, nfeIds);
  // Show the guide even if the state's rules can't be loaded.
  const config = await configOf(context, gnre.ufFavorecida!).catch(() => undefined);
  // The config is undefined when loading failed, so the form must cope without it.
  return { gnre, config };
});

// --- Printing

function printed(guide: GnreJson) {
  // Expects a guide that has gone through shownGuide, as both callers do.
  const { contribuinteEmitente: taxpayer = {}, itens = [] } = guide;
  const day = (moment?: string) => formatDatetime(moment, "DD/MM/YYYY");
  // The cancelled note is tested first, so even an issued guide warns against paying. An item's
  // valor is the sum of its values, turned into numbers first so that "50" and 2.5 give 52.5 and
  // not a joined text. Missing payment line, barcode and information become empty texts, on which
  // the sheet's conditional blocks rely.
  return {
    aviso: guide.notaCancelada
      ? "NOTA CANCELADA - NÃO PAGUE ESTA GUIA"
      : guide.situacao === "SITUACAO_EMITIDA"
        ? "EMITIDA EM HOMOLOGAÇÃO - SEM VALOR FISCAL"
        : "GUIA NÃO EMITIDA - SEM VALOR FISCAL",
    uf: guide.ufFavorecida,
    contribuinte: {
      nome: taxpayer.razaoSocial,
      documento: documentText(taxpayer.cpfCnpj),
      ie: taxpayer.ie,
      endereco: [taxpayer.endereco, taxpayer.uf].filter(Boolean).join(" - "),
    },
    itens: itens.map((item) => ({
      receita: item.receita,
      documento: item.documentoOrigem?.numero ?? "",
      vencimento: day(item.dataVencimento),
      destinatario: item.contribuinteDestinatario?.razaoSocial ?? "",
      valor: (item.valores ?? []).reduce((total, { valor }) => total + Number(valor), 0),
    })),
    total: formataDinheiro(guide.valorTotal ?? 0),
    pagamento: day(guide.dataPagamento),
    nossoNumero: guide.nossoNumero ?? "",
    recibo: guide.numeroRecibo ?? "",
    linha: guide.linhaDigitavel ?? "",
    barras: guide.codigoBarras ?? "",
    informacoes: (guide.informacoesComplementares ?? []).join("\n"),
    emissao: formatDatetime(guide.dataEmissao, "DD/MM/YYYY HH:mm"),
  };
}
rule(method.imprimir, async ({ id = "" }, context) => ({
  response: await reportAnswer(context, { modulo: PRINT, data: printed(shownGuide(context, guides(context).get(id))) }),
}));

// Open without a login: the token in the path takes its place, and the company's context comes
// from the link, not from the request.
path(
  "GET",
  "/public/guias/{token}",
  async ({ token }, { store }) => {
    const { context, data } = openLink<{ id: string }>(store, GUIDE_LINK, String(token));
    // The guide is read afresh at every opening, so a link handed out earlier shows the warning
    // once the note is cancelled.
    const guide = guides(context).get(data.id);
    const file = await makeReportFile(context, {
      report: findReport(context, { modulo: PRINT }),
      data: printed(shownGuide(context, guide)),
      format: "REPORT_FORMAT_PDF",
      name: `gnre-${guide.ufFavorecida}-${guide.nossoNumero}`,
    });
    return new Content(file.content, file.contentType, file.name, true);
  },
  { public: true },
);
