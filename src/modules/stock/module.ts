import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Estoque = () => import("./Estoque.vue");
const Entradas = () => import("./Entradas.vue");
const Saidas = () => import("./Saidas.vue");
const AjustesEstoque = () => import("./AjustesEstoque.vue");
const BatchControl = () => import("./BatchControl.vue");
const CorrecaoMovimento = () => import("./CorrecaoMovimento.vue");

export default defineModule({
  key: "stock",
  routes: [
