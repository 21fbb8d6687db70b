"""Finds personal and business data in files and writes copies without it."""

VERSION = "1.0.0"
