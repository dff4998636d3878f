import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Campaign = () => import("./campaigns/Campaign.vue");
const Segment = () => import("./segments/Segment.vue");
const Creative = () => import("./creatives/Creative.vue");

export default defineModule({
  key: "marketing",
  routes: [
    { path: "/campanhas", name: "Campaign", component: Campaign, meta: { title: "Campanhas", iconClass: "ri-megaphone-line" } },
    { path: "/segmentos", name: "Segment", component: Segment, meta: { title: "Listas e segmentos", iconClass: "ri-group-line" } },
    { path: "/criativos", name: "Creative", component: Creative, meta: { title: "Criativos", iconClass: "ri-brush-line" } },
  ],
  menu: {
    marketing: () => ({
      ...menuGroups.marketing,
      items: [
        { permission: "marketing.campanha.consulta", description: "E-mails, WhatsApp e SMS para muitos clientes de uma vez", route: "/campanhas" },
        { permission: "marketing.segmento.consulta", description: "Quem recebe as campanhas", route: "/segmentos" },
        { permission: "marketing.criativo.consulta", description: "Os textos das campanhas, prontos para usar de novo", route: "/criativos" },
      ],
    }),
  },
  screens: { Campaign, Segment, Creative },
});
