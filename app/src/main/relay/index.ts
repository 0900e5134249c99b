export { createGateway, type GatewayOptions, type RelayAccount, type RelayContract, type RelayHandle } from './gateway';
export { type UsageEntry, usageLog } from './usage-log';
