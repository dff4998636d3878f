import { defineModule } from "@/core/module";

const Tag = () => import("./Tag.vue");

export default defineModule({
  key: "tags",
  routes: [
    {
      path: "/tags",
      name: "Tag",
      component: Tag,
      meta: { title: "Tags", iconClass: "ri-price-tag-3-line", permission: "cadastros.tag.consulta" },
    },
  ],
  screens: { Tag },
});
