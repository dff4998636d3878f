/** Tells whoever has switched somebody off which bills go on for him: the wage of who has left would be paid with the others. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { isRecurring } from "../../../src/modules/titles/shared/recurring.ts";
import type { Context } from "../../core/context.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";
import { leavesBehind } from "../identity/shared/leaving.ts";
import { staffIdsOf } from "../people/shared/sellers.ts";
import { whenSwitchedOff } from "../people/shared/switchedOff.ts";
import { isLastOne } from "./daily.rules.ts";
import { titles } from "./shared/titles.ts";

const goingOn = defineEvent({
  key: "financeiro.conta_fixa_inativo",
  name: "Contas fixas de pessoas inativas",
  description: "Uma pessoa ficou inativa, e ainda tem contas que se repetem",
  group: "financeiro",
  permission: "financeiro.contas_pagar.consulta",
});

/** The last ones of the bills to these people that repeat themselves. */
function billsGoingOn(context: Context, pessoaId: string[]): ContasJson[] {
  const match = { tipo: "pag", pessoaId, situacao: ["PENDENTE", "QUITADO"], periodicidadeProximaGerada: false };
  const rows = pessoaId.length ? titles(context).list({ match }) : [];
  return rows.filter((title) => isRecurring(title) && !isLastOne(title));
}

/** Also who only changes over to another company of the group would get both wages. */
leavesBehind((context, userId) => {
  if (!context.can("financeiro.contas_pagar.consulta")) return "";
  const names = billsGoingOn(context, staffIdsOf(context, context.users.get(userId))).map(
    ({ numero, descricao }) => `a conta nº ${numero} ("${descricao}"), que continua se repetindo`,
  );
  return names.join("; ");
});

whenSwitchedOff((context, person, author) => {
  for (const { id: titleId, numero, descricao, valor, tipoMoeda } of billsGoingOn(context, [person.id!]))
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
