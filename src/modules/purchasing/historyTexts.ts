/** How the history of orders and quotations writes what stands deeper inside them than their tables of fields reach. */
export const historyTexts: Record<string, string> = {
  items: "Itens", sequence: "Posição", productCode: "Código", productId: "Cadastro do produto", unit: "Unidade", totalAmount: "Total", specifications: "Especificações",
  receipts: "Recebimentos", receiptDate: "Data do recebimento", invoiceNumber: "Nota fiscal", invoiceKey: "Chave NF-e", stockedQuantity: "Entrou no estoque", itemId: "Item", nfeId: "NF-e de entrada",
  vendorId: "Cadastro do fornecedor", vendorTaxId: "CPF/CNPJ", vendorStateRegistration: "Inscrição estadual", vendorPhone: "Telefone", vendorEmail: "E-mail", vendorAddress: "Endereço",
  vendorAddressNumber: "Número do endereço", vendorNeighborhood: "Bairro", vendorCity: "Cidade", vendorCityCode: "Código da cidade", vendorState: "UF", vendorZipCode: "CEP",
  buyerId: "Usuário comprador", requesterId: "Usuário solicitante", createdById: "Usuário", createdByName: "Criado por", quotationId: "Cadastro da cotação",
  proposals: "Propostas", quotationItemId: "Item", deliveryDays: "Entrega (dias)", receivedDate: "Respondida em", validityDate: "Válida até", lastInvitationSentAt: "Convite enviado em", answeredById: "Respondida por",
  winners: "Vencedores", proposalId: "Proposta", approvedProposalId: "Proposta aprovada", generatedOrders: "Pedidos gerados", generatedOrderId: "Cadastro do pedido", generatedOrderNumber: "Pedido gerado",
  orderId: "Cadastro do pedido", orderNumber: "Pedido",
};
