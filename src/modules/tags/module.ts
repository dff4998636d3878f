import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "tags",
  pages: [
    screen("Tag", {
      path: "/tags",
      title: "Tags",
      icon: "ri-price-tag-3-line",
      right: "cadastros.tag",
      load: () => import("./Tag.vue"),
    }),
  ],
});
