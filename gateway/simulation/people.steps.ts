import type { PersonJson } from "#schema/person/person_pb.js";
import { saleText } from "./sales.ts";
import { step } from "./story.ts";
import { staff, type Sale, type Seller } from "./town.ts";

/** A seller who may change sales and people, but set no commissions, types another rate into her own record. */
export const raiseOwnRate = step<{ seller: Seller; rate: number; sale: Sale }>({
  weight: 1,
  draw: (choice, town) => {
    const seller = choice.one(["Bruna", "Lia"] as const);
    return { seller, rate: 50, sale: choice.one([...town.closed].filter((sale) => sale.seller === seller)) };
  },
  says: ({ seller, rate, sale }, town) =>
    `${seller}, who may not set commissions, types ${rate} % into her own record and has ${saleText(town, sale)} calculated anew.`,
  take: async ({ seller, rate, sale }, town) => {
    const { id } = staff[seller];
    const { person } = await town.call<{ person: PersonJson }>(seller, "GET", `/pessoas/${id}`);
    await town.tries(
      town.call(seller, "PUT", "/pessoas", {
        id,
        person: { vendedor: { ...person.vendedor, comissao: rate } },
        updateMask: { paths: ["vendedor"] },
      }),
    );
    await town.tries(
      town.call(seller, "POST", "/pedidos/recalcular-comissao", {
        ids: [sale.id],
        incluirFechados: true,
        sobrescreverManuais: true,
      }),
    );
  },
});
