class EngineError(Exception):
    """Refuses a file, a rule or a start. The reason is one that the desktop knows."""

    def __init__(self, reason):
        super().__init__(reason)
        self.reason = reason
