export { createGateway, type GatewayOptions, type RelayAccount, type RelayContract, type RelayHandle } from './gateway';
export type { ModelImage, ResizeImage } from './images';
export { type UsageEntry, usageLog } from './usage-log';
