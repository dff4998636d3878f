/** Pages that stay open while others work: who saves one takes nothing of theirs away. */
import type { JsonObject } from "../core/protoJson.ts";
import { leavesAll } from "./seen.ts";
import { step, type Choice } from "./story.ts";
import { customers, perTown, productIds, type Customer, type Town } from "./town.ts";

interface Page {
  path: string;
  /** How calls name the record, and a text in it that changes no amount. */
  record: string;
  text: string;
  /** Whether calls name the record in their path. */
  isInPath?: boolean;
  id: string;
}
const kinds: ((choice: Choice, town: Town) => Page)[] = [
  (choice) => ({ path: "/produtos", record: "produto", text: "descricao", id: choice.one(productIds) }),
  (choice) => {
    const { id } = customers[choice.one(Object.keys(customers) as Customer[])];
    return { path: "/pessoas", record: "person", text: "obs", id };
  },
  (choice, town) => ({
    path: "/pedidos",
    record: "pedido",
    text: "obs",
    isInPath: true,
    id: choice.one(town.sales.filter((sale) => !town.cancelled.has(sale))).id,
  }),
];

/** Pages with what they have read. */
const opened = perTown((): { page: Page; read: JsonObject }[] => []);
const textOf = ({ path, id }: Page, town: Town) => {
  const place = town.sales.findIndex((sale) => sale.id === id);
  return place < 0 ? `${path}/${id}` : `sale ${place + 1}`;
};

export const openPage = step<{ page: Page }>({
  weight: 4,
  draw: (choice, town) => ({ page: choice.one(kinds)(choice, town) }),
  says: ({ page }, town) => `Ana opens the page of ${textOf(page, town)}, and leaves it open.`,
  take: async ({ page }, town) => {
    const answer = await town.call<Record<string, JsonObject>>("Ana", "GET", `${page.path}/${page.id}`);
    opened(town).push({ page, read: answer[page.record]! });
  },
});

/** Pages send the whole record, and name what was changed in it. Other programs name nothing. */
export const savePage = step<{ place: number; isWhole: boolean }>({
  weight: 4,
  draw: (choice, town) => ({ place: choice.one([...opened(town).keys()]), isWhole: choice.one([false, true]) }),
  says: ({ place, isWhole }, town) =>
    `Ana writes a remark on the open page of ${textOf(opened(town)[place]!.page, town)}, and saves ${isWhole ? "all of it" : "that"}.`,
  take: async ({ place, isWhole }, town) => {
    const [{ page, read }] = opened(town).splice(place, 1) as [{ page: Page; read: JsonObject }];
    const { path, record, text, isInPath, id } = page;
    await leavesAll(town, async () => {
      await town.call("Ana", "PUT", isInPath ? `${path}/${id}` : path, {
        id,
        [record]: { ...read, [text]: `Visto em ${new Date().toISOString()}` },
        ...(!isWhole && { updateMask: { paths: [text] } }),
      });
      return true;
    });
  },
});
