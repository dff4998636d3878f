import { defineModule } from "@/core/module";

const ParceiroSped = () => import("./ParceiroSped.vue");

export default defineModule({
  key: "partner",
  routes: [{ path: "/parceiro/sped", name: "ParceiroSped", component: ParceiroSped, meta: { title: "SPED dos clientes", iconClass: "ri-folder-user-line" } }],
  screens: { ParceiroSped },
});
