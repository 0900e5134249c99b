export { DesignView } from './design-view';
export { StyleChip } from './style-chip';
