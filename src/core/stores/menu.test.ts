// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it } from "vitest";
import { useAppStore } from "./app";
import { useMenuStore } from "./menu";

it("gives entries the title and icon of their routes, and leaves out those without a screen", () => {
  setActivePinia(createPinia());
  const menu = useMenuStore();
  // The store builds groups only while the current organisation has an id, so without this the
  // menu would stay empty.
  useAppStore().setCurrentOrg({ id: "serra-azul" });
  // Returning nothing for "/cargas" makes routeExists false, and reachable then drops that entry.
  // Both "/pedidos" entries stay, since keys are compared only when groups of the same name merge.
  menu.routeMeta = (route) => (route === "/pedidos" ? { title: "Pedidos", iconClass: "ri-a" } : undefined);
  menu.registerMenuBuilder("sales", () => ({
    name: "vendas",
    text: "Vendas",
    items: [
      { route: "/pedidos" },
      { route: "/cargas" },
      { id: "mine", route: "/pedidos", text: "Meus pedidos", iconClass: "ri-b" },
    ],
  }));
  expect(menu.menu[0]!.items).toMatchObject([
    { route: "/pedidos", text: "Pedidos", iconClass: "ri-a" },
    { route: "/pedidos", text: "Meus pedidos", iconClass: "ri-b" },
  ]);
  expect(menu.menu[0]!.items).toHaveLength(2);
});
