/*
 * Supplies the Portuguese wording for the health check: the services looked at, their states,
 * release channels and timing. Messages with gaps such as `{time}` stay as templates in the table
 * and need their values when shown.
 */
import type { EN_HEALTH } from "../en/health";
import type { Translation } from "../join";

/**
 * Partial makes the keys optional, so leaving one out raises no type error and a reader must allow
 * for undefined. Keep `loggedOut` worded apart from `disconnected`: one is about the account, the
 * other about the link.
 */
export const PT_HEALTH: Partial<Translation<typeof EN_HEALTH>> = {
  "health.title": "Integridade",
  "health.body":
    "Para o suporte do Mivo. Todo relato de problema inclui estas verificações quando disponíveis.",
  "health.checking": "Verificando a integridade…",
  "health.checkedAt": "Verificado às {time}.",
  "health.failed": "Não foi possível verificar a integridade. Verifique novamente para tentar de novo.",
  "health.services": "Serviços do Mivo",
  "health.mivo": "Mivo",
  "health.runtime": "Runtime",
  "health.driver": "Driver de uso do computador",
  "health.relay": "Relay",
  "health.browser": "Mivo no navegador",
  "health.latency": "{ms} ms",
  "health.uptime": "Daemon em execução há {minutes} min",
  "health.relayState": "Estado do relay: {state}",
  "health.signedIn": "Conectado",
  "health.channel.stable": "Estável",
  "health.channel.alpha": "Alfa",
  "health.channel.beta": "Beta",
  "health.state.running": "Em execução",
  "health.state.healthy": "Íntegro",
  "health.state.unhealthy": "Com problemas",
  "health.state.unknown": "Não informado",
  "health.state.notReady": "Não está pronto",
  "health.state.connected": "Conectado",
  "health.state.disconnected": "Desconectado",
  "health.state.loggedOut": "Desconectado da conta",
};
