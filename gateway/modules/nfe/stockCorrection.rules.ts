/** Corrects stock after notes with a wrong product; the notes stay as issued. */
import { NfeService } from "#schema/nfe/service_pb.js";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { correctDocument } from "../stock/shared/corrections.ts";
import { labelOf, notes } from "./shared/notes.ts";
import { documentOf } from "./shared/stock.ts";

rule(NfeService.method.correcaoMovimentacao, ({ ids = [], produtoOrigemId = "", produtoDestinoId = "" }, context) => {
  if (!ids.length) throw invalid("Escolha as notas.", "ids");
  if (!produtoOrigemId || !produtoDestinoId || produtoOrigemId === produtoDestinoId)
    throw invalid("Escolha dois produtos diferentes.", "produtoDestinoId");
  // One transaction for all notes: if the third one throws, the corrections of the first two must
  // not remain.
  context.transaction(() => {
    // The set keeps a note that was chosen twice from being corrected twice.
    for (const id of new Set(ids)) {
      const note = notes(context).get(id);
      const document = { ...documentOf(note), motivo: `Produto errado na ${labelOf(note)}` };
      // A false answer means that the note moved none of the wrong product. That ends the whole
      // request instead of skipping the note, so the user never takes a partial correction for a
      // full one.
      if (correctDocument(context, document, produtoOrigemId, produtoDestinoId)) continue;
      throw invalid(
        `A ${labelOf(note)} não movimentou este produto. Se o estoque saiu pelo pedido, corrija o pedido.`,
        "ids",
      );
    }
  });
  return {};
});
