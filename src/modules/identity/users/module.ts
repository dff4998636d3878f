/*
 * Declares the pages for users, groups, sign-ins, devices and the user's own profile, and starts
 * following permissions for an organisation. Each page brings its path and texts together with a
 * `load` function, which imports the component only when called and so keeps it out of the initial
 * bundle. Users, sign-ins and devices share the right `sistema.usuario`, groups have their own,
 * and the profile names none.
 */
import { defineModule, screen } from "@/core/module";
import { followLater } from "@/core/realtime/followLater";

export default defineModule({
  key: "users",
  pages: [
    screen("User", {
      path: "/usuarios",
      title: "Usuários",
      icon: "ri-user-settings-line",
      right: "sistema.usuario",
      group: "team",
      description: "Quem entra na empresa, com que acesso e por quais dispositivos",
      searchText: "funcionário equipe convidar convite senha login permissão",
      load: () => import("./User.vue"),
    }),
    screen("Group", {
      path: "/grupos",
      title: "Grupos de usuários",
      icon: "ri-group-line",
      right: "sistema.grupo",
      group: "team",
      description: "Permissões e horários de acesso",
      searchText: "perfil cargo",
      load: () => import("./Group.vue"),
    }),
    screen("Acessos", {
      path: "/acessos",
      title: "Acessos",
      icon: "ri-login-circle-line",
      right: "sistema.usuario",
      group: "team",
      description: "Quem entrou no sistema, quando e de onde",
      searchText: "login histórico",
      load: () => import("./Acessos.vue"),
    }),
    screen("Device", {
      path: "/dispositivos",
      title: "Dispositivos",
      icon: "ri-device-line",
      right: "sistema.usuario",
      group: "team",
      description: "Computadores e celulares que entram no sistema, e quais foram liberados",
      searchText: "aparelho",
      load: () => import("./Device.vue"),
    }),
    screen("UserProfile", {
      path: "/perfil",
      title: "Meu perfil",
      icon: "ri-user-line",
      group: "topBar",
      searchText: "minha senha trocar foto",
      meta: { singleTab: true },
      load: () => import("./profile/UserProfile.vue"),
    }),
  ],
  // The follower is imported on demand as well. followPermissions returns the function that ends
  // its subscription, so the callback must return that result for followLater to receive it.
  onOrg: ({ id }) =>
    followLater(async () => (await import("@/modules/identity/users/followPermissions")).followPermissions(id)),
});
