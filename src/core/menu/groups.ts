/** Menu groups to which several modules add entries: `{ ...menuGroups.company, items: […] }`. */
export const menuGroups = {
  registers: {
    name: "modules",
    text: "Cadastros Gerais",
    description: "Cadastros gerais do sistema",
    iconClass: "ri-apps-2-line",
    order: 80,
  },
  reports: { name: "relatorios", text: "Relatórios e arquivos", iconClass: "ri-file-chart-line", order: 82 },
  company: { name: "empresa", text: "Empresa", description: "Dados, regras e endereços da empresa", iconClass: "ri-store-2-line", order: 84 },
  team: { name: "equipe", text: "Equipe e acessos", description: "Quem entra, o que pode e o que aprendeu", iconClass: "ri-team-line", order: 86 },
  resellers: { name: "revenda", text: "Revenda", iconClass: "ri-building-2-line", order: 90 },
};
