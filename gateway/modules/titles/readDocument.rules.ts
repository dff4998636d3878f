/** Reads bills and notes of suppliers with an AI, as titles that the user completes before they are imported. */
import { ContasService } from "#schema/contas/service_pb.js";
import { startOf } from "../../../src/core/money/days.ts";
import { rule } from "../../core/rules.ts";
import { describe, likeTitle, titleLabel } from "./shared/titles.ts";
import { visibleKinds } from "./rights.ts";
import { knownPerson, readDocument, seesPeople, unknownPerson } from "../ai/shared/documents.ts";

// Stores nothing: the titles go back to the user together with warnings.
rule(ContasService.method.leDocumentoIa, async (request, context) => {
  const { pessoa, contas } = await readDocument(context, request);
  const person = knownPerson(context, pessoa);
  // Amounts of zero or less are dropped. A due date is passed on only in the form year-month-day,
  // else the field is left out. Data of a known person replace what the document says.
  const titles = contas
    .filter(({ valor }) => valor > 0)
    .map(({ descricao, vencimento, valor, documento }) => ({
      descricao: describe(descricao),
      ...(/^\d{4}-\d{2}-\d{2}$/.test(vencimento) && { vencimento: startOf(vencimento) }),
      valor,
      numDocumento: documento.slice(0, 60),
      pessoaId: person?.id ?? "",
      pessoaNome: person?.name ?? pessoa.nome,
      pessoaCpfCnpj: person?.cpfCnpj ?? pessoa.cpfCnpj,
    }));
  // Looks for a similar title in each kind the user may see, so one line can bring two warnings.
  const twice = visibleKinds(context).flatMap((tipo) =>
    titles.flatMap((title) => {
      const known = likeTitle(context, { ...title, tipo });
      // With 100 read and 100 stored there is no hint; with 100 read and 90 stored the user is
      // told to correct the stored title.
      const hint = known?.valor === title.valor ? "" : " Se for a mesma, corrija o valor dela e não importe esta.";
      return known ? `Esta conta talvez já exista: ${titleLabel(known)}.${hint}` : [];
    }),
  );
  // Users who may not see people are not told that the person is missing from the register.
  const avisos =
    titles.length && !person && seesPeople(context)
      ? [
          pessoa.nome
            ? unknownPerson(context, pessoa, `"${pessoa.nome}" não está no cadastro: a importação cadastra.`)
            : "O documento não diz de quem são as contas.",
        ]
      : [];
  return { contas: titles, avisos: [...avisos, ...twice] };
});
