/** Groups of people: their people follow a new name, and hold the group while they are in it. */
import { GrupoPessoaSchema, GrupoPessoaService } from "#schema/grupopessoa/grupopessoa_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";

const peopleOf = (id: string, context: Context) => context.records(PersonSchema).list({ conditions: [{ fieldName: "grupoId", value: id }] });

rule(GrupoPessoaService.method.update, (request, context, generic) =>
  context.transaction(() => {
    const id = request.id || request.grupoPessoa?.id || "";
    const before = context.records(GrupoPessoaSchema).get(id).nome;
    const answer = generic(request);
    const grupoNome = answer.grupoPessoa?.nome;
    if (grupoNome !== before) {
      for (const person of peopleOf(id, context)) context.records(PersonSchema).update(person.id!, { ...person, grupoNome });
    }
    return answer;
  }),
);

rule(GrupoPessoaService.method.delete, (request, context, generic) => {
  const { length } = peopleOf(request.id ?? "", context);
  if (length > 0) throw invalid(`${length === 1 ? "Uma pessoa está" : `${length} pessoas estão`} neste grupo. Mude o grupo delas antes de excluí-lo.`);
  return generic(request);
});
