import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const MarketingOverview = () => import("./MarketingOverview.vue");
const SocialPost = () => import("./posts/SocialPost.vue");
const Campaign = () => import("./campaigns/Campaign.vue");
const Segment = () => import("./segments/Segment.vue");
const Creative = () => import("./creatives/Creative.vue");
const Automations = () => import("./automations/Automations.vue");
const AdsDashboard = () => import("./ads/AdsDashboard.vue");
const Sorteio = () => import("./raffles/Sorteio.vue");

export default defineModule({
  key: "marketing",
  routes: [
    {
      path: "/marketing",
      name: "MarketingOverview",
      component: MarketingOverview,
      meta: { title: "Visão geral", iconClass: "ri-dashboard-line" },
    },
    {
      path: "/posts",
      name: "SocialPost",
      component: SocialPost,
      meta: { title: "Publicações", iconClass: "ri-share-forward-line" },
    },
    {
      path: "/campanhas",
      name: "Campaign",
      component: Campaign,
      meta: { title: "Campanhas", iconClass: "ri-megaphone-line" },
    },
    {
      path: "/segmentos",
      name: "Segment",
      component: Segment,
      meta: { title: "Listas e segmentos", iconClass: "ri-group-line" },
    },
    {
      path: "/criativos",
      name: "Creative",
      component: Creative,
      meta: { title: "Criativos", iconClass: "ri-brush-line" },
    },
    {
      path: "/automacoes",
      name: "Automations",
      component: Automations,
      meta: { title: "Automações", iconClass: "ri-route-line" },
    },
    {
      path: "/anuncios",
      name: "AdsDashboard",
      component: AdsDashboard,
      meta: { title: "Anúncios", iconClass: "ri-advertisement-line" },
    },
    {
      path: "/sorteios",
      name: "Sorteio",
      component: Sorteio,
      meta: { title: "Sorteios", iconClass: "ri-coupon-line" },
    },
  ],
  menu: {
    marketing: () => ({
      ...menuGroups.marketing,
      items: [
        {
          permission: "marketing.campanha.consulta",
          description: "O que sai, o que saiu e o que espera por alguém",
          route: "/marketing",
        },
        {
          permission: "social.post.consulta",
          description: "Posts para Instagram, Facebook e outras redes",
          route: "/posts",
        },
        {
          permission: "marketing.campanha.consulta",
          description: "E-mails, WhatsApp e SMS para muitos clientes de uma vez",
          route: "/campanhas",
        },
        { permission: "marketing.segmento.consulta", description: "Quem recebe as campanhas", route: "/segmentos" },
        {
          permission: "marketing.criativo.consulta",
          description: "Os textos das campanhas, prontos para usar de novo",
          route: "/criativos",
        },
        {
          permission: "marketing.automacao.consulta",
          description: "Jornadas que viram campanhas",
          route: "/automacoes",
        },
        {
          permission: "marketing.anuncio.consulta",
          description: "Quanto os anúncios custam e quanto trazem",
          route: "/anuncios",
        },
      ],
    }),
    raffles: () => ({
      ...menuGroups.sales,
      items: [
        { order: 90, permission: "vendas.sorteio.consulta", description: "Compras rendem cupons", route: "/sorteios" },
      ],
    }),
  },
  screens: {
    SocialPost,
    Campaign,
    Segment,
    Creative,
    Automation: () => import("./automations/Automation.vue"),
    Sorteio,
  },
});
