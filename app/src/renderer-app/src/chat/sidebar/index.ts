export { ChatSidebar } from './chat-sidebar';
