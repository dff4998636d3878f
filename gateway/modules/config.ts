/** A company's configuration, as far as its own record tells it. Changing it comes with the settings screens. */
import { path } from "../rules.ts";

path("GET", "/config", (_body, context) => {
  const { name = "", name2 = "", cpfCnpj = "", ie = "", orgCodinome = "" } = context.orgs.get(context.orgId);
  return { config: { nome: name, nome2: name2, cpfCnpj, ie, orgCodinome } };
});
