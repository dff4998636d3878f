import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Servico = () => import("./Servico.vue");
const Marca = () => import("./registers/Marca.vue");
const TipoObjeto = () => import("./registers/TipoObjeto.vue");

export default defineModule({
  key: "services",
  routes: [
    { path: "/servicos", name: "Servico", component: Servico, meta: { title: "Serviços", iconClass: "ri-tools-line", permission: "cadastros.servico.consulta" } },
    { path: "/marcas", name: "Marca", component: Marca, meta: { title: "Marcas", iconClass: "ri-price-tag-2-line", permission: "vendas.os.marca.consulta" } },
    { path: "/tipos-objeto", name: "TipoObjeto", component: TipoObjeto, meta: { title: "Tipos de objeto", iconClass: "ri-shapes-line", permission: "vendas.os.tipoobjeto.consulta" } },
  ],
  menu: {
    serviceRegisters: () => ({
      ...menuGroups.services,
      items: [
        { route: "/marcas", description: "Marcas do que entra para serviço" },
        { route: "/tipos-objeto", description: "O que entra para serviço" },
      ],
    }),
  },
  screens: { Servico, Marca, TipoObjeto },
});
