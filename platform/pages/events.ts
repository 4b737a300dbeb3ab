export * from '../../messages/tabs/pageEvents.ts'
