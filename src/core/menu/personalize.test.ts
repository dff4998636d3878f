/*
 * Runs two fixed menus through the layout and search functions and compares the results as text or
 * as lists of paths. The first block hands one shared menu to `applyMenuPreferences` in every case
 * and writes the outcome as a one-line outline. The second prepares its entries once and searches
 * those same entries for each typed text. Since no case rebuilds its menu, a function that altered
 * its input would disturb the cases after it.
 */
import { describe, expect, it } from "vitest";
import type { MenuItem } from "@/core/stores/menu";
import { prepareMenu, searchMenu } from "./entries";
import { applyMenuPreferences, type MenuPreferences } from "./personalize";

/**
 * Screens get no `id`, so the outline shows their text, while the layouts below address them by
 * route and groups by id.
 */
const screen = (text: string): MenuItem => ({ text, route: `/${text}` });
const menu: MenuItem[] = [
  {
    id: "A",
    text: "Vendas",
    items: [screen("pedidos"), screen("orcamentos"), { id: "A1", text: "Caixa", items: [screen("pdv")] }],
  },
  { id: "B", text: "Cadastros", items: [screen("pessoas"), screen("tags")] },
];

/** "A(pedidos,A1(pdv)),B(tags)" */
const outline = (items: MenuItem[]): string =>
  items.map((item) => (item.items ? `${item.id}(${outline(item.items)})` : (item.id ?? item.text))).join(",");

describe("the user's own menu", () => {
  // The outline of the untouched menu; a case that expects it with a layout given shows that the
  // moves were ignored.
  const built = "A(pedidos,orcamentos,A1(pdv)),B(pessoas,tags)";
  // Title, preferences, expected outline. In "order and another group", B has place 0 and comes
  // before the unplaced A; "/pdv" goes to B ahead of the unplaced screens there, and A1, left
  // without its only screen, disappears.
  const cases: [string, MenuPreferences, string][] = [
    ["no preferences", {}, built],
    [
      "order and another group",
      {
        menuLayout: [
          { key: "B", parent: "" },
          { key: "/pdv", parent: "B" },
        ],
      },
      "B(pdv,pessoas,tags),A(pedidos,orcamentos)",
    ],
    [
      "only the first place of a key counts",
      {
        menuLayout: [
          { key: "/tags", parent: "A" },
          { key: "/tags", parent: "" },
        ],
      },
      "A(tags,pedidos,orcamentos,A1(pdv)),B(pessoas)",
    ],
    ["a group into its own child", { menuLayout: [{ key: "A", parent: "A1" }] }, built],
    [
      "two groups into each other",
      {
        menuLayout: [
          { key: "A", parent: "B" },
          { key: "B", parent: "A" },
        ],
      },
      built,
    ],
    ["a screen as parent", { menuLayout: [{ key: "/pessoas", parent: "/pedidos" }] }, built],
    [
      "a parent that no module brings any more",
      {
        menuLayout: [
          { key: "A", parent: "gone" },
          { key: "A1", parent: "A" },
        ],
      },
      "A(A1(pdv),pedidos,orcamentos),B(pessoas,tags)",
    ],
    ["hidden screens take their group along", { hiddenMenus: ["/pessoas", "/tags"] }, "A(pedidos,orcamentos,A1(pdv))"],
    [
      "a hidden favourite stays on top",
      { hiddenMenus: ["B"], favoriteMenus: ["/tags", "A", "/gone"] },
      "fav:/tags,A(pedidos,orcamentos,A1(pdv))",
    ],
  ];
  // In the last case "A" yields no favourite because it has no route, and "/gone" none because no
  // entry has that key.
  it.each(cases)("%s", (_, preferences, expected) => {
    expect(outline(applyMenuPreferences(menu, preferences))).toBe(expected);
  });
});

describe("search", () => {
  const entries = prepareMenu([
    {
      text: "Financeiro",
      items: [
        { text: "Contas a receber", route: "/receber" },
        { text: "Boletos", route: "/boletos", description: "Cobrança bancária" },
      ],
    },
    { text: "Relação de contas", route: "/relacao" },
    { text: "Regras para clientes", route: "/regras" },
    { text: "Pessoas", route: "/pessoas", alsoCalled: ["Clientes"], searchText: "relação" },
  ]);
  // Routes are listed in order of rank. For "cliente", the synonym "Clientes" begins with the word
  // and puts "/pessoas" before "/regras", which only contains it, although the menu has them the
  // other way round. "receber financeiro" matches because the group's name is part of the search
  // text of its screens.
  it.each([
    ["conta", ["/receber", "/relacao"]],
    ["COBRANCA", ["/boletos"]],
    ["receber financeiro", ["/receber"]],
    ["relacao", ["/relacao", "/pessoas"]],
    ["relações", ["/relacao", "/pessoas"]],
    ["cliente", ["/pessoas", "/regras"]],
    ["nada", []],
  ])("%s", (typed, routes) => {
    expect(searchMenu(entries, typed).map(({ path }) => path)).toEqual(routes);
  });
});
