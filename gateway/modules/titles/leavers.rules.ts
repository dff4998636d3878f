/** Tells whoever has switched somebody off which bills go on for him: the wage of who has left would be paid with the others. */
import { PersonSchema } from "#schema/person/person_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { isRecurring } from "../../../src/modules/titles/shared/recurring.ts";
import { Context } from "../../core/context.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";
import { followRecords } from "../../core/records.ts";
import { isLastOne } from "./daily.rules.ts";
import { titles } from "./shared/titles.ts";

const goingOn = defineEvent({
  key: "financeiro.conta_fixa_inativo",
  name: "Contas fixas de pessoas inativas",
  description: "Uma pessoa ficou inativa, e ainda tem contas que se repetem",
  group: "financeiro",
  permission: "financeiro.contas_pagar.consulta",
});

followRecords((store, { typeName }, { org, id, action, author }) => {
  if (typeName !== PersonSchema.typeName || action !== "UPDATE") return;
  const context = new Context(store, { orgId: org });
  const people = context.records(PersonSchema);
  const person = people.find(id);
  if (person?.status !== "PERSON_STATUS_INACTIVE") return;
  const [, before] = people.versions(id);
  if (before?.data.status === "PERSON_STATUS_INACTIVE") return;
  const match = { tipo: "pag", pessoaId: id, situacao: ["PENDENTE", "QUITADO"], periodicidadeProximaGerada: false };
  const rows = titles(context)
    .list({ match })
    .filter((title) => isRecurring(title) && !isLastOne(title));
  for (const { id: titleId, numero, descricao, valor, tipoMoeda } of rows)
    notifyKeeper(
      context,
      {
        event: goingOn,
        title: `${person.name} está inativo, e a conta "${descricao}" continua se repetindo`,
        body: `São ${formataDinheiro(valor, tipoMoeda)} de cada vez. Se isso acabou, cancele a conta nº ${numero} e as seguintes.`,
        actionUrl: `/contas-pagar?id=${titleId}`,
      },
      author?.id,
    );
});
