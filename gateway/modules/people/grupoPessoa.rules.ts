/** Groups of people: renaming a group updates its members, and a group with members cannot be deleted. */
import { GrupoPessoaSchema, GrupoPessoaService } from "#schema/grupopessoa/grupopessoa_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";

// The transaction holds the group and the copies of its name in its members together: if one
// member can't be updated, the new group name shouldn't stay either.
rule(GrupoPessoaService.method.update, (request, context, generic) =>
  context.transaction(() => {
    const id = request.id || request.grupoPessoa?.id || "";
    // Must be read before `generic` writes, or the old and new names would be equal and no member
    // would be updated.
    const before = context.records(GrupoPessoaSchema).get(id).nome;
    const answer = generic(request);
    const grupoNome = answer.grupoPessoa?.nome;
    if (grupoNome !== before) {
      const people = context.records(PersonSchema);
      for (const person of people.iterate({ match: { grupoId: id } }))
        people.update(person.id!, { ...person, grupoNome });
    }
    return answer;
  }),
);

// Members are counted before the deletion runs. With 1 the message begins "Uma pessoa está", with
// 3 "3 pessoas estão"; with 0 the group goes.
rule(GrupoPessoaService.method.delete, (request, context, generic) => {
  const count = context.records(PersonSchema).count({ match: { grupoId: request.id } });
  if (count > 0)
    throw invalid(
      `${count === 1 ? "Uma pessoa está" : `${count} pessoas estão`} neste grupo. Mude o grupo delas antes de excluí-lo.`,
    );
  return generic(request);
});
