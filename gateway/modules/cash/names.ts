/** Updates the names of accounts and cost centres in titles and movements after a change in the register. */
import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { companiesWith } from "../../core/access/orgGroups.ts";
import { inReaderThread } from "../../core/threads.ts";
import { Context } from "../../core/context.ts";
import { inPieces } from "../../core/pieces.ts";
import type { JsonObject } from "../../core/protoJson.ts";

const registers = { planoConta: PlanoContaSchema, centroCusto: CentroCustoSchema };
type Register = keyof typeof registers;
const bearers = { titles: ContasSchema, movements: MovimentoCaixaSchema };
const kinds = ["titles", "movements"] as const;

interface Place {
  register: Register;
  kind: (typeof kinds)[number];
}

const nameIn = (context: Context, register: Register, id: string): string | undefined =>
  context.records(registers[register]).find(id)?.nome;

const findBearers = inReaderThread(
  "postings of accounts and cost centres",
  (context, { register, kind, id }: Place & { id: string }) => {
    const found = context.records(bearers[kind]).iterate({ match: { [`${register}Id`]: id } });
    return Array.from(found as Iterable<{ id?: string }>, (record) => record.id!);
  },
);

/** Writes the register's present name into postings, without a version in their history, since nobody has changed them. */
const rename = inPieces(
  "postingNames",
  "Troca de nome nos lançamentos",
  (context, { register, kind }: Place) =>
    (id) => {
      const data = context.records(bearers[kind]).find(id) as JsonObject | undefined;
      const nome = data && nameIn(context, register, String(data[`${register}Id`] ?? ""));
      if (!nome || data[`${register}Nome`] === nome) return;
      context.store.put(bearers[kind].typeName, context.orgId, { id, data: { ...data, [`${register}Nome`]: nome } });
    },
);

/** Saves a change in the register; a new name is copied to postings, also in companies that share the register. */
export async function savingName<Saved>(
  context: Context,
  register: Register,
  { id = "", nome }: { id?: string; nome?: string },
  save: () => Saved,
): Promise<Saved> {
  if (nome === undefined || nameIn(context, register, id) === nome) return save();
  const found = await Promise.all(
    companiesWith(context.store, registers[register], context.orgId).flatMap((orgId) => {
      const company = new Context(context.store, { ...context.caller, orgId });
      return kinds.map(async (kind) => ({ company, kind, ids: await findBearers(company, { register, kind, id }) }));
    }),
  );
  const { saved, rest } = context.transaction(() => ({
    saved: save(),
    rest: found.map(({ company, kind, ids }) => rename(company, ids, { register, kind })),
  }));
  await Promise.all(rest);
  return saved;
}
