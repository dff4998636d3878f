/** Label models. Those of the system cannot be changed; copies belong to the company. */
import { EtiquetaSchema, EtiquetaService } from "#schema/etiqueta/etiqueta_pb.js";
import { besideColleagues, wholeRecord } from "../../core/colleagues.ts";
import { invalid, notFound } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { definePage, demoPage } from "../../core/pages.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { addLabelModels } from "./labelModels.ts";
import { fillTemplate } from "./labelPage.ts";

// The module becomes one more condition beside those of the filter, and ids are accepted both in
// the filter and directly in the request.
rule(EtiquetaService.method.list, ({ modulo, ...request }, context) => {
  const conditions = [
    ...(request.filter?.conditions ?? []),
    ...(modulo ? [{ fieldName: "modulo", value: modulo }] : []),
  ];
  const ids = [...(request.filter?.ids ?? []), ...(request.ids ?? [])];
  // Must run before the list is read, so that a company's first listing already shows the standard
  // models.
  addLabelModels(context);
  return { etiquetaList: context.records(EtiquetaSchema).list({ ...request.filter, conditions, ids }) };
});

rule(EtiquetaService.method.update, ({ id = "", etiqueta = {}, updateMask }, context) => {
  const records = context.records(EtiquetaSchema);
  // The id may come in the request itself or inside the model.
  const stored = records.get(id || etiqueta.id || "");
  // Merge with the stored model: an old list must not bring back its old template.
  const sent = besideColleagues(context, EtiquetaSchema, stored, etiqueta, updateMask ?? wholeRecord(EtiquetaSchema));
  // For a standard model everything but "disponivel" is dropped from this result without an error.
  const next = changed(EtiquetaSchema, stored, sent, updateMask);
  // Companies may only choose whether a model of the system is offered.
  return {
    etiqueta: records.update(stored.id!, stored.registroPadrao ? { ...stored, disponivel: next.disponivel } : next),
  };
});

rule(EtiquetaService.method.delete, (request, context, generic) => {
  // The flag is read from the stored record, so the request has no say in it. Other models go on
  // to the generic deletion.
  if (context.records(EtiquetaSchema).get(request.id ?? "").registroPadrao) {
    throw invalid("Este modelo vem com o sistema e não pode ser excluído. Você pode deixar de oferecê-lo.", "id");
  }
  return generic(request);
});

rule(EtiquetaService.method.gera, ({ modelo = "", template = "", colunas = 0, data = [] }, context) => {
  // A template sent along goes first, which allows printing one that is not stored. Only if it is
  // blank is a model looked up.
  let [page, columns] = [template, colunas];
  if (!page.trim()) {
    // Searched by name and not by id. If several models share a name, the first in the list is
    // used.
    const model = context
      .records(EtiquetaSchema)
      .list()
      .find(({ nome }) => nome === modelo);
    if (!model) throw notFound(`O modelo de etiqueta "${modelo}" não existe.`);
    page = model.template ?? "";
    // A number of columns in the request wins over the model's, and 0 counts as not given. Without
    // either, there is one column.
    columns ||= model.colunas ?? 1;
  }
  // Without rows the page is empty and the template is not even parsed. An unknown model has
  // already failed above.
  return { html: data.length ? fillTemplate(page, data as JsonObject[], columns) : "" };
});

/** The installer of the connector, for installations that have no other address for it. */
definePage("/corvane/CorvaneInstalacao.exe", () =>
  demoPage({
    title: "Programa Corvane",
    intro: "O programa que leva as etiquetas até a impressora deste computador.",
    body: `<p>Este servidor não tem o instalador. Para experimentar, abra a pasta do sistema neste computador e rode:</p>
  <p><code>npm run connector</code></p>
  <p>Deixe a janela aberta, volte ao sistema e imprima de novo. Em uso, peça o instalador a quem cuida do servidor da sua empresa.</p>`,
  }),
);
