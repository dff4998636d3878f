/*
 * Builds two groups of the shell's menu. The list pairs each entry with a condition on the
 * organisation; a builder keeps the entries whose condition holds and puts them into the registers
 * group, while the sales group gets a frame without entries. Both builders are handed to the menu
 * store, which has to be available by then, under the keys "modules" and "vendas".
 */
import { menuGroups } from "@/core/menu/groups";
import { hasModuleAccess, isModuleEnabled, type OrgRecord } from "@/core/stores/app";
import { type MenuBuilder, type MenuEntry, useMenuStore } from "@/core/stores/menu";

/** Id of the organisation of the system's maker. */
const MAKER = "tavensa";

/**
 * The order here is the order in the menu, since the filter below keeps it.
 */
const entries: { item: MenuEntry; shown: (org: OrgRecord) => boolean }[] = [
  {
    item: {
      text: "Pessoas",
      description: "Cadastro de Pessoas",
      route: "/pessoas",
      iconClass: "ri-user-star-line",
      alsoCalled: ["Clientes", "Fornecedores", "Vendedores", "Funcionários"],
      searchText: "contatos transportadora motorista cpf cnpj",
    },
    shown: (org) => isModuleEnabled(org, "pessoa"),
  },
  {
    item: {
      text: "Veículos",
      description: "Cadastro de veículos (produto específico)",
      route: "/veiculos",
      searchText: "carro frota placa",
      iconClass: "ri-car-line",
    },
    // Both modules are needed; with one of them alone the entry stays out.
    shown: (org) => isModuleEnabled(org, "vendas.rentcar") && isModuleEnabled(org, "estoque.produto"),
  },
  {
    item: {
      text: "Serviços",
      description: "Cadastro de Serviços",
      route: "/servicos",
      searchText: "mão de obra",
      iconClass: "ri-tools-line",
    },
    shown: (org) => hasModuleAccess(org, "servico"),
  },
  {
    item: {
      text: "Etiquetas",
      description: "Cadastro de Etiquetas",
      route: "/etiquetas",
      searchText: "código de barras imprimir preço",
      iconClass: "ri-price-tag-3-line",
    },
    shown: (org) => isModuleEnabled(org, "etiqueta"),
  },
  {
    item: {
      text: "Tags",
      description: "Gerenciamento de tags do sistema",
      route: "/tags",
      searchText: "marcador classificar",
      iconClass: "ri-price-tag-3-line",
    },
    shown: (org) => isModuleEnabled(org, "tag"),
  },
  {
    item: {
      text: "Etapas",
      description: "Etapas de pedidos, ordens de serviço e orçamentos",
      route: "/acompanhamentos",
      searchText: "situação andamento",
      iconClass: "ri-route-line",
    },
    shown: (org) => isModuleEnabled(org, "acompanhamento"),
  },
  {
    item: { text: "Cidade", description: "Cadastro de Cidades", route: "/cidades", iconClass: "ri-map-pin-line" },
    // The id is compared first, so the module is not even looked up for other organisations.
    shown: (org) => org.id === MAKER && isModuleEnabled(org, "endereco.cidade"),
  },
];

export const generalRegisters: MenuBuilder = (org) => {
  // Only `item` goes on to the menu. These are the same objects at every call, so changing one
  // would change it in later menus too.
  const items = entries.filter(({ shown }) => shown(org)).map(({ item }) => item);
  if (!items.length) return null;
  // `items` stands after the spread, so it wins over a field of that name in the shared group,
  // which itself stays unchanged.
  return { ...menuGroups.registers, items };
};

/** The frame of the sales group; the sales modules bring its entries under the same name. */
const sales: MenuBuilder = () => ({ ...menuGroups.sales, items: [] });

/**
 * `installModules` calls this before it installs any module, so these two builders are registered
 * ahead of the modules' own.
 */
export function registerShellMenus(): void {
  const { registerMenuBuilder } = useMenuStore();
  registerMenuBuilder("modules", generalRegisters);
  registerMenuBuilder("vendas", sales);
}
